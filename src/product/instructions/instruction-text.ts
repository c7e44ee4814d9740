import type { DavevStatus } from '../../sessions/davev-mcp.js'
import { answerShapes, approvals, introduction } from './answers.js'
import { charts, videoCards } from './cards.js'
import { assets, creatives } from './creatives.js'
import { coupons, crmWork, navigation } from './crm.js'
import { computerGuide, externalSiteGuide, screenTools } from './screens.js'

export interface InstructionOptions {
  /** Starts the renderer of CRM creatives; the agent adds the input file and a new folder. */
  creativeCommand: readonly string[]
  davev: DavevStatus
}

/**
 * Returns the instructions that every agent reads in a shop's workspace. All tasks for that shop share the folder, so the
 * text contains nothing about a single session.
 */
export const buildInstructions = ({ creativeCommand, davev }: InstructionOptions): string =>
  [
    introduction,
    answerShapes,
    approvals,
    crmWork,
    coupons,
    assets,
    creatives(creativeCommand),
    navigation,
    externalSiteGuide(davev),
    screenTools,
    computerGuide,
    charts,
    videoCards,
  ]
    .flat()
    .join('\n')
    .trimEnd()
