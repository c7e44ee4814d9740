import type { Scenario } from './scenario.js'

/** Letters, digits and spaces only: the text becomes part of a shell command. */
const NEW_GREETING = /인사말을 "([\p{L}\p{N} ]+)"/u

export const DEVELOPMENT_SCENARIOS: Scenario[] = [
  {
    name: 'change the greeting',
    when: NEW_GREETING,
    steps: ({ request }) => [
      { call: [{ shell: `echo '${NEW_GREETING.exec(request)?.[1]}' > greeting.txt` }] },
      { say: '`greeting.txt`의 인사말을 바꿨어요. 계정 메뉴의 개발 도구판에서 바뀐 내용을 볼 수 있어요.' },
    ],
  },
]
