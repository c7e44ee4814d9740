/*
 * Runs a computer driver through one pass over the desktop and prints what each step returns.
 * Permissions come first, and the run ends there when one is missing. Otherwise it lists the apps,
 * remembers the one in front, switches to Finder, and takes a snapshot and a screenshot. The inner
 * try begins once the original app is known, so its finally can go back there whichever later step
 * fails.
 */
import { withTimeout } from '../../base/with-timeout.js'
import { messageOf } from '../../shared/message-of.js'
import type { ComputerDriver } from './mac-driver.js'

const SHOWN = 10
const LONGEST_MS = 35_000

/** Tries the driver on the real desktop. It reads and switches apps, and never clicks or types. Returns an exit code. */
export async function runComputerProbe(driver: ComputerDriver, { print = console.log } = {}) {
  const deadline = Date.now() + LONGEST_MS
  // Gives each step what is left of one shared limit, not a fresh one: if 30 s are used up, the
  // next step gets 5 s. Past the deadline it gets 0, never a negative time.
  const inTime = <Value>(step: Promise<Value>) =>
    withTimeout(step, Math.max(0, deadline - Date.now()), '검증 시간이 지나 원래 앱으로 돌아가요.')

  try {
    const permissions = await inTime(driver.permissions())
    print('권한:', permissions)
    if (permissions.screen !== 'granted') await inTime(driver.askForScreenRecording())
    if (permissions.accessibility !== 'granted' || permissions.screen !== 'granted') {
      print('시스템 설정 › 개인정보 보호 및 보안에서 손쉬운 사용과 화면 기록 권한을 켜 주세요.')
      // Nothing has been switched yet, so there is no app to return to. A missing permission
      // counts as a normal end, not a failure.
      return 0
    }
    const names = (await inTime(driver.listApps())).map(({ name }) => name)
    print('앱 목록:', `${names.length}개`, names.slice(0, SHOWN))
    const original = await inTime(driver.frontmostApp())
    print('원래 전면 앱:', original)
    try {
      print('Finder 전환:', await inTime(driver.focusApp('Finder')))
      const { count, items } = await inTime(driver.snapshot({ maxItems: 50 }))
      const first = items.slice(0, SHOWN).map(({ ref, role, name }) => ({ ref, role, name }))
      print('요소:', `${count}개`, first)
      const { width, height, filePath } = await inTime(driver.screenshot({ maxWidth: 800 }))
      print('스크린샷:', `${width}×${height}`, filePath)
    } finally {
      // Left out of inTime on purpose: the deadline may be what ended the steps above, and the
      // return has to be tried even then.
      await driver.focusApp(original.name)
      print('원래 전면 앱으로 돌아왔어요.')
    }
    return 0
  } catch (error) {
    print('실패:', messageOf(error))
    return 1
  }
}
