/*
 * Holds the table of computer tools as an agent sees them: names, descriptions and argument
 * shapes. buildComputerTools goes through its keys, spreads each entry into defineTool, and adds
 * the name and the run function, which is why the type check at the end leaves these two out.
 * Using satisfies checks the entries and still keeps the exact keys, from which the name type is
 * derived. Tools that focus an app or send input carry no readOnly mark. A default or limit stated
 * here has its counterpart in the handlers or the driver, so a change to one needs a look at the
 * other.
 */
import type { ToolOptions } from '../server/define-tool.js'
import { SCROLL_DIRECTIONS } from './mac-driver.js'

/** Sent to the agent. The server enforces none of it: each handler validates its own arguments. */
export const COMPUTER_TOOLS = {
  computer_apps: {
    description: '이 컴퓨터에서 지금 보이는 앱 목록을 돌려줍니다(이름·전면 여부·창 제목).',
    readOnly: true,
  },
  computer_focus: {
    description:
      '이름으로 앱을 전면에 띄우고 그 창의 요소 스냅샷을 돌려줍니다. 이름은 computer_apps 의 표기 그대로 주세요.',
    properties: { name: { type: 'string', description: '예: Finder, Notes, KakaoTalk' } },
    required: ['name'],
  },
  computer_snapshot: {
    description:
      '전면 앱의 선택한 창에 있는 요소 목록(ref·역할·이름·값·위치)을 돌려줍니다. 창 번호는 1부터 시작하며 기본은 첫 창입니다. 동작 도구는 이 ref 만 받고, 새 스냅샷이 나오면 이전 ref 는 무효예요.',
    properties: {
      max_items: { type: 'integer', minimum: 20, maximum: 1000, description: '기본 300' },
      window_index: { type: 'integer', minimum: 1, description: '읽을 창 번호 (1부터 시작, 기본 1)' },
    },
    readOnly: true,
  },
  computer_click: {
    description: '스냅샷의 ref 요소를 누르고 결과의 새 스냅샷을 돌려줍니다.',
    properties: {
      ref: { type: 'string', description: '예: c12' },
      double: { type: 'boolean', description: '더블클릭이면 true' },
    },
    required: ['ref'],
  },
  computer_type: {
    description:
      '스냅샷의 ref 입력칸에 기존 값을 지우고 글자를 직접 설정합니다. 직접 값 설정이 안 되는 입력란과 clear: false, submit: true는 안전하게 지원할 수 없어 거절합니다. 버튼·메뉴·링크에는 넣지 않습니다.',
    properties: {
      ref: { type: 'string' },
      text: { type: 'string', description: '넣을 글자. 4000자 이하' },
      clear: { type: 'boolean', description: '기본 true. false는 안전하게 지원할 수 없어 거절합니다.' },
      submit: { type: 'boolean', description: '기본 false. true는 안전하게 지원할 수 없어 거절합니다.' },
    },
    required: ['ref', 'text'],
  },
  computer_press: {
    description:
      '전면 앱에 키를 누릅니다. Enter, Tab, Escape, Backspace, Delete, Space, 화살표, Home, End, PageUp, PageDown, F1~F12, 글자 하나와 Cmd+A 같은 조합을 받아요.',
    properties: { key: { type: 'string', description: '예: Enter, Cmd+S' } },
    required: ['key'],
  },
  computer_scroll: {
    description: '전면 창을 스크롤합니다.',
    properties: {
      direction: { type: 'string', enum: SCROLL_DIRECTIONS },
      amount: { type: 'integer', minimum: 1, maximum: 20, description: '기본 3' },
    },
    required: ['direction'],
  },
  computer_screenshot: {
    description:
      '화면을 그림으로 찍습니다. 접근성 요소로 안 잡히는 캔버스·그림을 볼 때만 쓰세요. 결과 좌표는 computer_click_at 에 그대로 쓸 수 있고, 같은 그림이 파일로도 저장됩니다.',
    readOnly: true,
  },
  computer_click_at: {
    description:
      '마지막 computer_screenshot 그림의 좌표를 클릭합니다. 접근성 요소로 못 잡는 캔버스·그림에 쓰세요. 그림을 찍은 뒤 앱이나 창이 바뀌었으면 다시 찍으라고 해요.',
    properties: { x: { type: 'number' }, y: { type: 'number' }, double: { type: 'boolean' } },
    required: ['x', 'y'],
  },
} satisfies Record<string, Omit<ToolOptions, 'name' | 'run'>>

/**
 * The handlers in buildComputerTools are a Record over this union, so an entry without a handler,
 * or a handler without an entry, fails the type check.
 */
export type ComputerToolName = keyof typeof COMPUTER_TOOLS
