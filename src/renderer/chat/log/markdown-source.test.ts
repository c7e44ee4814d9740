/*
 * Passes each source through `preprocessMarkdown` and then `marked`, and compares the final HTML,
 * so the cases fix what the two produce together, not the text in between.
 */
import { Marked } from 'marked'
import { expect, it } from 'vitest'
import { preprocessMarkdown } from './markdown-source.js'

/**
 * `breaks` turns a single newline into `<br>`, which the case with three backticks on one line
 * expects; `gfm` brings the struck-through text and the bare links.
 */
const marked = new Marked({ gfm: true, breaks: true })

it.each([
  ['**+321만원, +1.5%**예요.', '<p><strong>+321만원, +1.5%</strong>예요.</p>'],
  ['**메타** 기준 **+3.2%**예요', '<p><strong>메타</strong> 기준 <strong>+3.2%</strong>예요</p>'],
  ['__(중요)__입니다', '<p><strong>(중요)</strong>입니다</p>'],
  ['**굵게** 일반', '<p><strong>굵게</strong> 일반</p>'],
  ['** 아님**은', '<p>** 아님**은</p>'],
  ['9/8~14에 오르고 9/22~26에 내렸어요', '<p>9/8~14에 오르고 9/22~26에 내렸어요</p>'],
  ['a ~~취소~~ b', '<p>a <del>취소</del> b</p>'],
  ['`9/8~14 **1%**`는 ``a`~b~`` 끝', '<p><code>9/8~14 **1%**</code>는 <code>a`~b~</code> 끝</p>'],
  ['https://a.example/~kim/~b 보기', '<p><a href="https://a.example/~kim/~b">https://a.example/~kim/~b</a> 보기</p>'],
  ['```js\n9/8~14 **1%**는\n```', '<pre><code class="language-js">9/8~14 **1%**는\n</code></pre>'],
  ['~~~\n```\n**1%**는', '<pre><code>```\n**1%**는\n</code></pre>'],
  [
    '> ```\n> cd ~/a\n> ```\n**1%**는',
    '<blockquote>\n<pre><code>cd ~/a\n</code></pre>\n</blockquote>\n<p><strong>1%</strong>는</p>',
  ],
  [
    '- ```\n  cd ~/a\n  ```\n\n**1%**는',
    '<ul>\n<li><pre><code>cd ~/a\n</code></pre>\n</li>\n</ul>\n<p><strong>1%</strong>는</p>',
  ],
  ['```npm i```\n**1%**는', '<p><code>npm i</code><br><strong>1%</strong>는</p>'],
])('%j', (source, html) => {
  // `parse` is typed as a string or a promise, hence `String`; `trim` drops the newline that ends
  // a block.
  expect(String(marked.parse(preprocessMarkdown(source))).trim()).toBe(html)
})
