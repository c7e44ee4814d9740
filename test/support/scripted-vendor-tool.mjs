// Stands in for the login commands of Claude Code and Codex, which need their vendors' servers. The login is a file.
import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'

const { CODEX_HOME, HOME, LOGIN_SCRIPT } = process.env
const file = join(CODEX_HOME ?? HOME, 'auth.json')
const command = process.argv.slice(2).join(' ')
const say = (text) => process.stdout.write(text)

async function login() {
  if (LOGIN_SCRIPT === 'fails') {
    say(`see https://vendor.example/help\n${HOME}/bin/tool: not found\nfor jimin@shop.example with sk-ant-abc123\n`)
    process.exit(127)
  }
  if (LOGIN_SCRIPT === 'ignores-signals') process.on('SIGTERM', () => {})
  // The address arrives in two pieces.
  say('Listening on http://localhost:1455\nVisit https://vendor.example/authorize?state=')
  await new Promise((resolve) => setTimeout(resolve, 20))
  say('봄\nPaste code here if prompted > ')
  for await (const code of createInterface({ input: process.stdin })) {
    if (code !== 'good') say('Invalid code.\nPaste code here if prompted > ')
    else {
      writeFileSync(file, 'new login')
      if (LOGIN_SCRIPT !== 'stays') process.exit(0)
    }
  }
}

if (command === 'auth status --json') say(JSON.stringify({ loggedIn: existsSync(file), authMethod: 'claude.ai' }))
else if (command === 'login status') say(existsSync(file) ? 'Logged in using ChatGPT' : 'Not logged in')
else if (command.endsWith('logout')) {
  // Through a link, too.
  if (existsSync(file)) writeFileSync(file, 'revoked')
  rmSync(file, { force: true })
} else await login()
