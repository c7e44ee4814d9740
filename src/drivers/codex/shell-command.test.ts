/*
 * Checks that scriptOf takes the script out of a shell call and undoes its quoting, while a
 * command without a shell call stays as it is.
 */
import { expect, it } from 'vitest'
import { scriptOf } from './shell-command.js'

it.each([
  ['ls -la', 'ls -la'],
  ["/bin/bash -lc 'ls -la'", 'ls -la'],
  [`/bin/zsh -lc "echo \\"a b\\" && echo 'c d'"`, `echo "a b" && echo 'c d'`],
  [`/bin/bash -lc "echo \\"it's\\" "'$HOME '"\\\\"'$x'`, `echo "it's" $HOME \\$x`],
  ['bash -lc pwd', 'pwd'],
  ["powershell.exe -NoProfile -Command 'Get-Content drafts\\a.md'", 'Get-Content drafts\\a.md'],
  [
    `"C:\\\\Program Files\\\\PowerShell\\\\7\\\\pwsh.exe" -Command "Get-Content drafts\\\\a.md"`,
    'Get-Content drafts\\a.md',
  ],
])('finds the script in %s', (command, script) => {
  expect(scriptOf(command)).toBe(script)
})
