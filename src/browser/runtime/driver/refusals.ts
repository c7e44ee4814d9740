/*
 * Pairs error codes with the texts shown for them, and sorts caught errors by code. `refusal`
 * builds an error from a code, and `uncertain` marks such an error. On the catching side `hasCode`
 * reads the code back, and `endsCommand` and `unlessEnded` use it to tell a failed step from a
 * failed command.
 */
import { type BrowserError, browserError, errorCode } from '../browser-error.js'

const MESSAGES: Record<string, string> = {
  invalid_arguments: '도구 인자 형식을 확인해 주세요.',
  execution_canceled: '실행을 중단했어요.',
  stale_ref: '요소가 바뀌었어요. 새 snapshot을 읽어 주세요.',
  element_ambiguous: '같은 이름의 요소가 여러 개예요. 어떤 요소인지 더 구체적으로 지정해 주세요.',
  element_unavailable: '잠기거나 조작할 수 없는 요소예요.',
  element_disabled: '요소가 비활성 상태예요. 칸에 입력한 뒤라면 제목 같은 글을 한 번 누르고 다시 시도해 주세요.',
  element_readonly: '읽기 전용 입력이에요. 수정할 수 있는 칸을 지정해 주세요.',
  element_not_visible: '요소가 화면에 보이지 않아요. 새 snapshot을 읽어 주세요.',
  element_obscured: '다른 요소가 가려서 조작할 수 없어요. 팝업을 닫거나 새 snapshot을 읽어 주세요.',
  invalid_value: '입력값이나 선택지를 확인해 주세요.',
  option_unsupported: '목록의 항목은 select 동작으로 골라 주세요.',
  frame_unsupported: '포커스가 iframe 안에 있어요. 누를 요소의 ref를 지정해 주세요.',
  frame_not_found: '지정한 iframe을 찾지 못했어요.',
  file_unsupported: '파일 입력은 upload 동작으로 올려 주세요.',
  invalid_file: '올릴 파일은 존재하는 로컬 파일의 절대 경로여야 해요.',
  too_many_files: '이 입력은 파일을 하나만 받아요.',
  file_chooser_missing: '눌러도 파일 선택 창이 열리지 않았어요. 탭에서 결과를 확인해 주세요.',
  document_changed: '변경 도중 문서가 바뀌었어요. 탭에서 결과를 확인해 주세요.',
  action_unverified: '클릭했지만 체크 상태가 바뀌지 않았어요. 탭에서 결과를 확인해 주세요.',
  evaluation_error: '요소 조작 중 오류가 났어요. 새 snapshot을 읽고 다시 시도해 주세요.',
  output_limit: '평가 결과가 너무 커요. 더 작게 나눠 읽어 주세요.',
  snapshot_too_large: '스냅샷이 너무 커요. ref나 selector로 좁히거나 maxDepth를 줄여 주세요.',
  selector_not_found: '셀렉터나 텍스트에 맞는 요소를 찾지 못했어요.',
  wait_timeout: '기다린 시간 안에 조건이 만족되지 않았어요.',
  code_not_allowed:
    '쇼핑몰 페이지에서는 사용자가 확인한 코드만 실행해요. 그 페이지가 열린 탭에 직접 실행하면 사용자가 확인해요.',
  dialog_missing: '열린 대화창이 없어요.',
  dialog_open: '페이지에 대화창이 열려 있어요. dialog 동작으로 먼저 답해 주세요.',
  navigation_failed: '페이지를 불러오지 못했어요.',
  page_silent: '페이지가 응답하지 않아요. 새로고침하거나 주소를 확인해 주세요.',
  tab_in_use: '사용자가 쓰고 있는 탭이에요. 새 탭을 여세요.',
  tab_crashed: '페이지가 멈췄어요. reload로 다시 불러와 주세요.',
}

/**
 * Codes without an entry, such as `tab_closed` and `debugger_unavailable`, get the general text
 * about the connection.
 */
export const messageFor = (code: string) => MESSAGES[code] ?? '브라우저 연결을 확인해 주세요.'

/**
 * The default also applies to an explicit `undefined`, which `uncertain` passes on when it has no
 * message.
 */
export const refusal = (code: string, message = messageFor(code)) => browserError(code, message)

/** The change may have happened. */
export const uncertain = (code: string, message?: string): BrowserError =>
  Object.assign(refusal(code, message), { uncertain: true as const })

export const hasCode = (error: unknown, ...codes: string[]) => codes.includes(errorCode(error) ?? '')

/** The whole command cannot continue, whichever step threw the error. */
export const endsCommand = (error: unknown) =>
  hasCode(
    error,
    'execution_canceled',
    'dialog_open',
    'tab_closed',
    'tab_crashed',
    'debugger_unavailable',
    'code_not_allowed',
  )

/** For `catch` on a step that may fail by itself. */
export function unlessEnded(error: unknown): undefined {
  // A changed document doesn't end the command, but no step may pass over it either. Anything else
  // becomes `undefined`, so that the caller can fall back: `stale_ref` is swallowed, `tab_crashed`
  // is thrown again.
  if (endsCommand(error) || hasCode(error, 'document_changed')) throw error
}
