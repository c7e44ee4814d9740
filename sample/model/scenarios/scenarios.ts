import { AGENT_SCENARIOS } from './agent-scenarios.js'
import { BROWSER_SCENARIOS } from './browser-scenarios.js'
import { CREATIVE_SCENARIOS } from './creative-scenarios.js'
import { DEVELOPMENT_SCENARIOS } from './development-scenarios.js'
import { GUIDE_SCENARIOS } from './guide-scenarios.js'
import { REVIEW_SCENARIOS } from './review-scenarios.js'
import type { Scenario } from './scenario.js'
import { SCREEN_SCENARIOS } from './screen-scenarios.js'
import { SHOP_SCENARIOS } from './shop-scenarios.js'
import { TOOL_LINES } from './tool-lines.js'
import { ANYTHING_ELSE, TOPIC_SCENARIOS } from './topic-scenarios.js'
import { VIDEO_SCENARIOS } from './video-scenarios.js'

/**
 * The first scenario that matches the request is played; the last one matches everything. A feature has its scenarios
 * in a file of its own and adds one line here, above the shop's and the agent's, whose patterns match common words.
 */
export const SCENARIOS: Scenario[] = [
  // First: a review's record and a tool's arguments may hold the words of any other scenario.
  ...REVIEW_SCENARIOS,
  TOOL_LINES,
  ...SCREEN_SCENARIOS,
  ...BROWSER_SCENARIOS,
  ...CREATIVE_SCENARIOS,
  ...DEVELOPMENT_SCENARIOS,
  ...GUIDE_SCENARIOS,
  ...VIDEO_SCENARIOS,
  ...SHOP_SCENARIOS,
  ...AGENT_SCENARIOS,
  ...TOPIC_SCENARIOS,
  ANYTHING_ELSE,
]
