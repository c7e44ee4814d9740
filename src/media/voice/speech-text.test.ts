import { expect, test } from 'vitest'
import { speakableText } from '../../shared/speakable-text.js'
import { chunkText, guessLang, normalize } from './speech-text.js'

test.each([
  [
    '## 요약\n- **매출**이 [대시보드](https://shop.test/a)에서 늘었어요.\n\n```js\n1\n```\n| 가 | 나 |\n|---|---|\n자세히는 https://shop.test 를 보세요.',
    '요약\n매출이 대시보드에서 늘었어요.\n\n자세히는 를 보세요.',
  ],
  ['> `SALE` ![사진](a.png) ~~끝~~\n1) 다음\n```\n닫히지 않은 코드', 'SALE 끝\n다음'],
  ['-5% 줄었어요\n3.5배예요\n배송은 3~5일, 값은 1만~2만 원', '-5% 줄었어요\n3.5배예요\n배송은 3~5일, 값은 1만~2만 원'],
])('speakable text of %j', (markdown, expected) => expect(speakableText(markdown)).toBe(expected))

test('the speaking language follows the script', () => {
  expect(['SALE 안녕 です', 'こんにちは', 'hello 中'].map(guessLang)).toEqual(['ko', 'ja', 'en'])
})

test.each([
  ['가나다. 라마바. 사아자.', 9, ['가나다. 라마바.', '사아자.']],
  ['첫 문단.\n \n둘째 문단.', 100, ['첫 문단.', '둘째 문단.']],
  ['아주 긴 문장 하나예요! 끝', 5, ['아주 긴 문장 하나예요!', '끝']],
  [' \n\n ', 5, []],
])('chunks of %j', (text, length, expected) => expect(chunkText(text, length)).toEqual(expected))

test.each([
  ['가 🎉', '\u1100\u1161.'],
  ['““Hi”” — a_b@c/d © , ok ?', '"Hi" - a b at c d , ok?'],
  ['Wait…', 'Wait...'],
])('normalises %j', (text, expected) => expect(normalize(text, 'en')).toBe(`<en>${expected}</en>`))
