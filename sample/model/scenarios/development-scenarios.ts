import { shellWord } from '../../shared/shell-word.js'
import type { Scenario } from './scenario.js'

const NEW_GREETING = /인사말을 "([^"\n]+)"/

export const DEVELOPMENT_SCENARIOS: Scenario[] = [
  {
    name: 'change the greeting',
    when: NEW_GREETING,
    steps: ({ request }) => [
      { call: [{ shell: `echo ${shellWord(NEW_GREETING.exec(request)![1]!)} > greeting.txt` }] },
      { say: '`greeting.txt`의 인사말을 바꿨어요. 계정 메뉴의 개발 도구판에서 바뀐 내용을 볼 수 있어요.' },
    ],
  },
]
