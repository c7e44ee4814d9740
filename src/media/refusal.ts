/** An error whose message is shown to the user in place of a medium. `status` is the response to the page. */
export interface Refusal extends Error {
  status: number
}

export const refusal = (status: number, message: string): Refusal => Object.assign(new Error(message), { status })

export const isRefusal = (error: unknown): error is Refusal => error instanceof Error && 'status' in error

export const LOCAL_NETWORK = '사내망 주소는 열지 않아요.'
export const TOO_LARGE = '파일이 너무 커요.'
export const NOT_MEDIA = '그림이나 영상 형식이 아니에요.'
