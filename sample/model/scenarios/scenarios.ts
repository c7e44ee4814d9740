import { AGENT_SCENARIOS } from './agent-scenarios.js'
import { DEVELOPMENT_SCENARIOS } from './development-scenarios.js'
import { REQUESTS } from './request-scenarios.js'
import { REVIEW_SCENARIOS } from './review-scenarios.js'
import type { Scenario } from './scenario.js'
import { TOOL_LINES } from './tool-lines.js'
import { VIDEO_SCENARIOS } from './video-scenarios.js'

/**
 * The first scenario that matches the request is played. These have exact sentences; whatever people say in their own
 * words is read by the last one, which matches everything. A feature's own request belongs into `special-requests.ts`.
 */
export const SCENARIOS: Scenario[] = [
  // First: a review's record and a tool's arguments may hold the words of any other scenario.
  ...REVIEW_SCENARIOS,
  TOOL_LINES,
  ...DEVELOPMENT_SCENARIOS,
  ...VIDEO_SCENARIOS,
  ...AGENT_SCENARIOS,
  REQUESTS,
]
