import { setTimeout as pause } from 'node:timers/promises'
import { isInsideReal } from '../base/path-containment.js'
import { isShopPage } from '../browser/shop-pages.js'
import { createAskBroker } from '../sessions/ask-broker.js'
import { createRestartScheduler } from '../sessions/restart-scheduler.js'
import { createSubagentActivity, isActive } from '../sessions/subagent-activity.js'
import { sessionPathOf } from '../tasks/conversation-record.js'
import type { AddFeatures, TaskFrame } from './features/task-parts.js'
import { createOutsideReading } from './outside/outside-reading.js'
import { createUserInput } from './outside/user-input.js'
import { creativeCommand } from './project/marketing-workspace.js'
import { handleAgentRequests } from './requests/agent-requests.js'
import { handleChatRequests } from './requests/chat-requests.js'
import { handleConversationRequests } from './requests/conversation-requests.js'
import { handleProjectRequests } from './requests/project-requests.js'
import type { Services } from './services.js'
import { createAgentOptions } from './session/agent-options.js'
import { createAgentRest } from './session/agent-rest.js'
import { createTaskSessions } from './session/task-sessions.js'
import { createTaskShop } from './shop/task-shop.js'
import { createTaskConversation } from './task-conversation.js'
import { attachmentsFolder } from './task-folder.js'
import { currentModel } from './task-state.js'
import { createPromptRun } from './turn/prompt-run.js'
import { createTurnWatch } from './turn/turn-progress.js'
import { createTurnSteps } from './turn/turn-steps.js'
import { createUpdateFeed } from './turn/update-feed.js'

/** Changes within this time cause one restart. */
const RESTART_MS = 250
const DISCONNECTED = '렌필드 연결을 해제했어요. 다시 연결해 검증할 수 있어요.'
const UNKNOWN_TALK = '다른 분이 로그인했어요. 에이전트는 앞의 대화를 모르니, 이어 할 일은 다시 알려 주세요.'

/** Creates a task's conversation, shop, sessions and features, and connects them. Each gets only what it uses. */
export function createTaskAgent(services: Services, frame: TaskFrame, addFeatures: AddFeatures) {
  const { task, runtime, tasks, record, project, webApp, login, chat, requests, cleanUp } = frame
  const { state, activity, sendToChat } = task
  const { worktree } = project
  const { config } = services

  // From the agent to the chat page.
  const subagents = createSubagentActivity({ onChange: tasks.scheduleTaskState })
  const turnWatch = createTurnWatch({ isOver: () => task.closed || activity.get().status === 'stopped' })
  const onUpdate = createUpdateFeed(services, task, {
    subagents,
    turnWatch,
    onOtherToolEnd: () => shop.link.clearReadCache(),
  })
  const askBroker = createAskBroker({
    onAsk(ask) {
      activity.ask(ask.askId)
      turnWatch.trackAsk(ask.askId, ask.request)
      sendToChat('agent.onAsk', ask)
    },
    onCancel(ask) {
      activity.answer(ask.askId)
      sendToChat('agent.onAskCancel', ask)
    },
  })

  // What a session is created from.
  const conversation = createTaskConversation(services.conversations, task, record)
  cleanUp.push(() => conversation.dispose({ isDeleted: runtime.deleted }))
  const options = createAgentOptions(task, services.onboarding, record)
  // The model picker must also work when no session ever starts.
  options.refreshOptions()
  const shop = createTaskShop(services, task, {
    webApp,
    login,
    conversation,
    onIdentityChange: () => restartScheduler.request(),
    async onOtherMember() {
      memberLeft()
      await chat.save()
      conversation.beginPart()
      chat.reload()
    },
    isOnScreen: () => tasks.isActive(runtime),
    openPage: (url) => void tasks.openTask(task.id).then(({ ok }) => ok && runtime.openWebAppPage(url)),
  })
  cleanUp.push(shop.dispose)
  const userInput = createUserInput(record, shop.folder, attachmentsFolder(services.userDataDir, task.id))
  const outside = createOutsideReading({
    conversation,
    wasInProject: Boolean(record && sessionPathOf(record)),
    renderer: creativeCommand(services),
    place() {
      const memory = shop.memoryFolder()
      const mayRead = (path: string) => userInput.mayRead(path) || (memory !== null && isInsideReal(memory, path))
      return { folder: project.folder()?.path ?? shop.workspace(), mayRead }
    },
    isInProject: () => project.folder() !== null,
    request: userInput.requests,
    isOwnPage: (url) => isShopPage(url, { webApp: config.wrenfieldUrl, login: config.cafe24LoginUrl }),
    // The session withdraws the card when its turn ends.
    askUser: async (request, signal) => sessions.newest?.askUser(request, { signal }) ?? null,
    describe: shop.link.describe,
  })
  const sessions = createTaskSessions(services, task, {
    options,
    project,
    shop,
    conversation,
    subagents,
    outside,
    onUpdate,
    ask: askBroker.ask,
    onPermission: turnWatch.trackPermission,
    onShopReconnect: () => restartScheduler.request(),
  })
  cleanUp.push(sessions.dispose)
  /** Nobody else decides about what a member has begun. */
  const memberLeft = () => sessions.current?.userLeft()
  const rest = createAgentRest(sessions, (ms) => {
    const { prompted, leftCommands } = sessions.current ?? {}
    // Codex ends its commands and servers when it exits. Those of the others go on.
    if (leftCommands || (state.get().vendor === 'codex' && project.folder() && prompted)) return false
    const isWorking = runtime.busy() || subagents.list().some(isActive)
    // The last answer may still be under review, with the agent's tools.
    return !isWorking && Date.now() - activity.get().updatedAt >= ms
  })
  cleanUp.push(rest.dispose)

  // A change that needs another session waits until the running turn has ended.
  const restartScheduler = createRestartScheduler({
    isTurnRunning: () => state.get().turn.running,
    restart,
  })
  function restart({ atTurnEnd }: { atTurnEnd: boolean }) {
    task.features().accounts.changeApplied()
    sessions.invalidateCurrentSession()
    void sessions.continueSession(pause(RESTART_MS))
    // The page hasn't saved the end of the last answer yet, which a summary should include.
    if (atTurnEnd) void chat.save()
  }

  // Handlers of the chat page's requests.
  /** The part of the conversation for whose member the page has begun. Whatever it sends belongs to that one. */
  let pagePart = 0
  const turnSteps = createTurnSteps(task, { onTurnEnd: restartScheduler.onTurnEnd })
  const runPrompt = createPromptRun(services, task, {
    shop,
    sessions,
    conversation,
    project,
    userInput,
    turnSteps,
    turnWatch,
  })
  handleChatRequests(services, task, requests, {
    shop,
    sessions,
    options,
    askBroker,
    turnSteps,
    turnWatch,
    runPrompt,
    pagePart: () => pagePart,
  })
  const facts = () => ({
    vendor: state.get().vendor,
    ...currentModel(state.get()),
    sessionId: sessions.knownId(),
    sessionPath: project.current()?.path ?? null,
    pinned: runtime.pinned,
    ...project.listing(),
    ...(worktree && { isolated: true, worktreePath: worktree.worktreePath, worktreeBranch: worktree.branch }),
  })
  const { selectVendor } = handleAgentRequests(services, task, requests, {
    sessions,
    conversation,
    shop,
    tasks,
    webApp,
    facts,
    restart: restartScheduler.request,
  })
  const { leaveRemovedProject } = handleProjectRequests(services, task, requests, {
    tasks,
    project,
    sessions,
    conversation,
    parentTaskId: record?.parentTaskId ?? null,
  })
  handleConversationRequests(services, requests, {
    tasks,
    save: conversation.save,
    facts,
    projectId: () => project.id,
    onTitle(title) {
      if (title === runtime.title) return
      runtime.title = title
      tasks.broadcastTaskState()
    },
  })

  const features = addFeatures({
    ...frame,
    conversation,
    shop,
    options,
    sessions,
    outside,
    requestRestart: restartScheduler.request,
    selectVendor,
  })

  return {
    features,
    subagents: subagents.list,
    shopName: () => shop.current()?.name ?? undefined,
    leaveRemovedProject,
    memberLeft,
    shown: rest.shown,
    hidden: rest.hidden,

    /** The user disconnects the shop's tools: the agent goes on without them at once. */
    async disconnectWrenfield() {
      await shop.link.disconnect()
      features.screen.clearData()
      task.notice(DISCONNECTED)
      sessions.invalidateCurrentSession()
      await sessions.continueSession()
    },

    reconnectWrenfield() {
      if (shop.link.canConnect()) return
      shop.link.allow()
      sendToChat('agent.onNoticeEnd', DISCONNECTED)
      restartScheduler.request()
    },

    /** Sends the conversation to a chat page that has just loaded. */
    restorePage() {
      pagePart = conversation.part
      // The page shows it as cancelled.
      features.review.cancel()
      const stored = conversation.record()
      if (stored) sendToChat('agent.onRestoreConversation', stored)
      if (stored?.items.length && conversation.ownItems().length === 0) task.notice(UNKNOWN_TALK)
      for (const ask of askBroker.waiting()) sendToChat('agent.onAsk', ask)
    },

    /**
     * Starts the first session after `time`: resumes the agent's own session of the stored conversation, or opens a new
     * one with a summary of it.
     */
    async start(time: Promise<unknown>) {
      // Also for a task whose agent can't start.
      shop.identity.check()
      const { vendor, sessionId, projectPath } = record ?? {}
      if (project.id && !project.current()) {
        task.notice(
          `이 대화의 프로젝트가 목록에 없어 마케팅 작업공간으로 열어요${projectPath ? `: ${projectPath}` : '.'}`,
        )
        project.moveTo(null)
      }
      project.noteUse()
      const place = project.current()
      // A session cannot follow the task to another folder.
      const isSameFolder = record && sessionPathOf(record) === (place && !place.missing ? place.path : null)
      if (sessionId && isSameFolder && vendor === state.get().vendor) sessions.resumeNext(sessionId)
      void time.then(features.setup.taskStarted)
      const started = sessions.startSession(time)
      const { startGen } = sessions
      await started
      // The caller of a newer start has already chosen that session's context.
      const session = sessions.current
      if (!record || sessions.startGen !== startGen || !session || session.resumed) return
      conversation.summarize()
      if (session.opts.resume) task.notice(session.resumeError ?? '세션 복원을 못 해 이전 내용을 요약해 전달해요.')
    },
  }
}

export type TaskAgent = ReturnType<typeof createTaskAgent>
