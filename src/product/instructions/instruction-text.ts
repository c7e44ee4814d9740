import type { DavevStatus } from '../../sessions/davev-mcp.js'
import { answerShapes, approvals, introduction } from './answers.js'
import { charts, videoCards } from './cards.js'
import { assets, creatives } from './creatives.js'
import { coupons, crmWork, navigation } from './crm.js'
import { computerGuide, externalSiteGuide, screenTools } from './screens.js'
import type { AgentFeatures } from './section.js'

export interface InstructionOptions {
  /** Starts the renderer of CRM creatives; the agent adds the input file and a new folder. */
  creativeCommand: readonly string[]
  davev: DavevStatus
  features: AgentFeatures
}

/**
 * What every agent reads before it works in the marketing workspace. All tasks share that folder, so nothing of a single
 * session goes in here.
 */
export const buildInstructions = ({ creativeCommand, davev, features }: InstructionOptions): string =>
  [
    introduction,
    answerShapes,
    approvals,
    crmWork,
    coupons(features),
    assets,
    creatives(creativeCommand),
    navigation(features),
    externalSiteGuide(davev),
    features.screenTools ? screenTools : [],
    features.computerTools ? computerGuide() : [],
    charts,
    videoCards,
  ]
    .flat()
    .join('\n')
    .trimEnd()
