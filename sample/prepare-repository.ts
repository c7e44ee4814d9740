import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/**
 * Puts a small git repository into the sample's home, the only place where the sample's projects may lie, with a hidden
 * one beside it as its remote: separate workspaces and pull requests need one.
 */
export function prepareSampleRepository(home: string) {
  const folder = join(home, 'storefront')
  const origin = join(home, '.storefront.git')
  if (existsSync(folder)) return
  const git = (...values: string[]) => execFileSync('git', ['-C', folder, ...values], { stdio: 'pipe' })
  const isMac = process.platform === 'darwin'
  try {
    // Without Apple's tools, `git` would open a window that offers to install them.
    if (isMac) execFileSync('xcode-select', ['-p'], { stdio: 'pipe' })
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, 'greeting.txt'), '어서 오세요\n')
    git('init', '-b', 'main')
    git('config', 'user.name', '김서연')
    git('config', 'user.email', 'dev@example.test')
    git('add', '-A')
    git('commit', '-m', '첫 화면 인사말')
    git('clone', '--bare', '.', origin)
    git('remote', 'add', 'origin', origin)
    git('push', '-u', 'origin', 'main')
  } catch {
    for (const made of [folder, origin]) rmSync(made, { recursive: true, force: true })
    const install = isMac ? 'xcode-select --install' : 'https://git-scm.com'
    console.error(`샘플 저장소 storefront 없이 시작해요. 쓰려면 git을 설치하고 다시 시작해 주세요: ${install}`)
  }
}
