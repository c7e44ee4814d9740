// The core's styles come first, so that those which a part imports can override them.
import './chat.css'
import './conversation.css'
import './log/answers.css'
import './log/agent-steps.css'
import './composer/composer.css'
import { byId } from '../shared/elements.js'
import { placeIcons } from '../shared/icons.js'
import { bindResizeHandle } from '../shared/resize-handle.js'
import { addChangePanel } from './change-panel/change-panel.js'
import { createChatPage } from './chat-page.js'
import { addStopKey } from './composer/stop-key.js'
import { addConnectCard } from './connect-card/connect-card.js'
import { addFigmaCard } from './connect-card/figma-card.js'
import { addHeader } from './header/header.js'
import { addMenus } from './menus/menus.js'
import { addReview } from './review/review.js'
import { addTaskCards } from './task-cards/task-cards.js'
import { addTerminal } from './terminal/terminal.js'
import { addUsageBar } from './usage-bar/usage-bar.js'
import { addVideoJobRows } from './video/job-rows.js'
import { addVideoCards } from './video/video-cards.js'
import { addVoice } from './voice/voice.js'

placeIcons()
const page = createChatPage(window.agent)
bindResizeHandle(byId('resizeHandle'), (phase) => page.agent.resizeDrawer(phase))

// The parts of the page. Their listeners are called in this order, after those of the core.
addHeader(page)
addMenus(page)
addConnectCard(page)
addTaskCards(page, addFigmaCard(page))
addUsageBar(page)
addChangePanel(page)
addTerminal(page)
addVideoCards(page)
addVideoJobRows(page)
addVoice(page)
addReview(page)
addStopKey(page)
