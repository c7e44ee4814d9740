import { expect, test } from 'vitest'
import { browserUrl, resolveSearchUrl } from './search-url.js'

const SEARCH = 'https://search.example'

test.each([
  ['HTTPS://Shop.Example', 'https://shop.example/'],
  ['http://shop.example/orders?day=1', 'http://shop.example/orders?day=1'],
  [' 카페24 주문 ', `${SEARCH}/search?q=%EC%B9%B4%ED%8E%9824%20%EC%A3%BC%EB%AC%B8&hl=ko`],
  ['shop.example', `${SEARCH}/search?q=shop.example&hl=ko`],
  ['a&b\ud83d', `${SEARCH}/search?q=a%26b%EF%BF%BD&hl=ko`],
])('resolves %j', (input, address) => {
  expect(resolveSearchUrl(input, SEARCH)).toBe(address)
})

test.each([
  ['   ', '검색어 또는 열 주소를 입력해 주세요.'],
  ['file:///etc/passwd', 'HTTP(S) 주소를 입력해 주세요.'],
  ['javascript:alert(1)', 'HTTP(S) 주소를 입력해 주세요.'],
  ['localhost:3000', 'HTTP(S) 주소를 입력해 주세요.'],
  ['https://', 'HTTP(S) 주소를 입력해 주세요.'],
  ['https://kim:secret@shop.example', '로그인 정보가 없는 HTTP(S) 주소만 열 수 있어요.'],
])('refuses %j', (input, message) => {
  expect(() => resolveSearchUrl(input)).toThrow(expect.objectContaining({ code: 'invalid_url', message }))
})

test('the strict gate refuses a file address', () => {
  expect(() => browserUrl('file:///etc/passwd')).toThrow('로그인 정보가 없는 HTTP(S) 주소만 열 수 있어요.')
})
