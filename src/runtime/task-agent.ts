import { createAnswerTracker } from '../sessions/answer-rewrite.js'
import { createAskBroker } from '../sessions/ask-broker.js'
import { createRestartScheduler } from '../sessions/identity-restart.js'
import { createSubagentActivity } from '../sessions/subagent-activity.js'
import type { ConversationRecord } from '../shared/tasks.js'
import { splitSystemNotice } from '../shared/transcript/system-notice.js'
import type { TaskIpcScope } from '../tasks/task-runtime.js'
import type { AppContext } from './app-context.js'
import type { CleanUp } from './clean-up.js'
import { answerConversationRequests } from './conversation-requests.js'
import type { ProductView } from './product-view.js'
import { answerProjectRequests } from './project-requests.js'
import { createAgentOptions } from './session/agent-options.js'
import { answerAgentRequests } from './session/agent-requests.js'
import { createTaskSessions } from './session/task-sessions.js'
import { createUpdateFeed } from './session/update-feed.js'
import type { TaskContext } from './task-context.js'
import { createTaskConversation } from './task-conversation.js'
import type { TaskProject } from './task-project.js'
import { createTaskShop } from './task-shop.js'
import { currentModel } from './task-state.js'
import { answerChatRequests } from './turn/chat-requests.js'
import { createPromptRun } from './turn/prompt-run.js'
import { createTurnMark } from './turn/turn-mark.js'
import { createTurnWatch } from './turn/turn-watch.js'

interface Surroundings {
  record: ConversationRecord | null
  project: TaskProject
  product: ProductView
  requests: TaskIpcScope
  cleanUp: CleanUp
  /** What the rail knows of the task. */
  pinned(): boolean
  titled(title: string): void
}

/** Makes the parts that work on a task's requests, and connects them. Each knows only what it is given here. */
export function createTaskAgent(app: AppContext, task: TaskContext, surroundings: Surroundings) {
  const { record, project, product, requests, cleanUp, pinned, titled } = surroundings
  const { state, activity, send } = task

  // What the agent does reaches the chat page on this way …
  const subagents = createSubagentActivity({ onChange: app.tasks.scheduleTaskState })
  const answers = createAnswerTracker({ splitNotice: splitSystemNotice })
  const watch = createTurnWatch({ isOver: () => task.closed || activity.get().status === 'stopped' })
  const onUpdate = createUpdateFeed(app, task, { subagents, answers, watch })
  const questions = createAskBroker({
    onAsk(ask) {
      activity.ask(ask.askId)
      answers.cut()
      send('agent.onAsk', ask)
    },
    onCancel(ask) {
      activity.answer(ask.askId)
      send('agent.onAskCancel', ask)
    },
  })

  // … and this is what a session is made of.
  const conversation = createTaskConversation(app.conversations, task, record)
  const options = createAgentOptions(task, app.onboarding, record)
  /** The next session is for another account. */
  let isForOthers = false
  const shop = createTaskShop(app, task, {
    product,
    conversation,
    onChange({ isOtherMember }) {
      isForOthers ||= isOtherMember
      restarts.request()
    },
  })
  cleanUp.push(shop.dispose)
  const sessions = createTaskSessions(app, task, {
    options,
    project,
    shop,
    subagents,
    onUpdate,
    ask: questions.ask,
    onShopBack: () => restarts.request(),
  })
  cleanUp.push(sessions.dispose)

  // A change that needs another session waits until the running turn has ended.
  const restarts = createRestartScheduler({
    isTurnRunning: () => state.get().turn.running,
    restart() {
      if (isForOthers) conversation.forget()
      else conversation.handOver()
      isForOthers = false
      void sessions.start()
    },
  })

  // The user's requests come in here.
  const mark = createTurnMark(task, { onEnd: restarts.onTurnEnd })
  const runPrompt = createPromptRun(app, task, {
    shop,
    sessions,
    conversation,
    project,
    mark,
    watch,
    answers,
    screenPath: () => product.screenPath(),
  })
  answerChatRequests(app, task, requests, { shop, sessions, options, questions, mark, watch, runPrompt })
  answerAgentRequests(app, task, requests, { sessions, conversation, link: shop.link, restart: restarts.request })
  answerProjectRequests(app, task, requests, {
    project,
    sessions,
    conversation,
    parentTaskId: record?.parentTaskId ?? null,
  })
  answerConversationRequests(app, requests, {
    save: conversation.save,
    facts: () => ({
      vendor: state.get().vendor,
      ...currentModel(state.get()),
      sessionId: sessions.knownId(),
      pinned: pinned(),
      projectId: project.id,
      projectPath: project.current()?.path ?? null,
    }),
    projectId: () => project.id,
    titled,
  })

  return {
    subagents: subagents.list,
    /** The task belongs to another folder: the agent moves there. */
    moved: restarts.request,

    /** The user disconnects the shop's tools: the agent goes on without them at once. */
    async disconnectShop() {
      await shop.link.disconnect()
      task.notice('렌필드 연결을 해제했어요. 다시 연결해 검증할 수 있어요.')
      conversation.handOver()
      await sessions.start()
    },

    /** Puts the conversation on a chat page that has just loaded. */
    restorePage() {
      const stored = conversation.record()
      if (stored) send('agent.onRestoreConversation', stored)
      for (const ask of questions.waiting()) send('agent.onAsk', ask)
    },

    /**
     * Opens the first session, once its time has come: the agent's own of the stored conversation, or a new one with a
     * summary of it.
     */
    async start(time: Promise<unknown>) {
      const { vendor, sessionId, projectPath } = record ?? {}
      if (project.id && !project.current()) {
        task.notice(
          `이 대화의 프로젝트가 목록에 없어 마케팅 작업공간으로 열어요${projectPath ? `: ${projectPath}` : '.'}`,
        )
        project.moveTo(null)
      }
      project.noteUse()
      if (sessionId && vendor === state.get().vendor) sessions.resumeNext(sessionId)
      const started = sessions.start(time)
      const { number } = sessions
      await started
      // Whoever wanted another session meanwhile has decided what it is told.
      if (record && sessions.number === number && !sessions.current?.resumed) conversation.summarize()
    },
  }
}

export type TaskAgent = ReturnType<typeof createTaskAgent>
