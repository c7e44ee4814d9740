import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '../src/shared/message-of.js'

/**
 * Puts a small git repository into the sample's home, the only place where the sample's projects may lie, with a hidden
 * one beside it as its remote: separate workspaces and pull requests need one.
 */
export function prepareSampleRepository(home: string) {
  const folder = join(home, 'storefront')
  const origin = join(home, '.storefront.git')
  if (existsSync(folder)) return
  const git = (...values: string[]) => execFileSync('git', ['-C', folder, ...values], { stdio: 'pipe' })
  try {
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
  } catch (error) {
    for (const made of [folder, origin]) rmSync(made, { recursive: true, force: true })
    console.error('the sample goes without a repository:', messageOf(error))
  }
}
