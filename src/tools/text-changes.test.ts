/*
 * Runs `findChanges` and `asWhole` on short HTML texts, with no browser or editor. `open` turns
 * the HTML into the reading that both functions take, and into an `offset` that leads from a place
 * back to an index in the HTML. `change` uses it to apply the changes to the HTML string, so that
 * a row can compare the markup that is left, while `steps` lists the same changes one by one. The
 * last table passes its reading to `asWhole` directly and compares plain text.
 */
import { expect, test } from 'vitest'
import { asWhole, findChanges, type Part, type Place, type Reading } from './text-changes.js'

/**
 * What an end tag adds to `shown`. A tag that isn't listed adds nothing, and nested ones add up:
 * `<li><p>컵</p></li>` puts three line breaks behind 컵, two for the paragraph and one for the
 * entry.
 */
const BREAKS: Record<string, string> = { p: '\n\n', h2: '\n\n', li: '\n', tr: '\n', td: '\t' }

/** Reads a text as a browser would, and notes where each part begins. */
function open(html: string) {
  const parts: Part[] = []
  // Runs parallel to `parts`: both are pushed together, so `starts[n]` is the index in the HTML at
  // which the text of `parts[n]` begins.
  const starts: number[] = []
  let path: string[] = []
  let shown = ''
  for (const { 0: piece, index, groups } of html.matchAll(/<(?<end>\/)?(?<name>\w+)>|[^<]+/g)) {
    const { end, name } = groups!
    // An `img` has no end tag, so it becomes a part but never stays on `path`. If it did, the next
    // end tag would take it off instead of the element around it.
    const isPicture = name === 'img'
    // Nothing between two tags gives no piece of text, so `<p></p>` would be missing from `parts`.
    // `findChanges` needs it there with an empty text, to recognise blank lines and empty cells.
    const isEmptyLine = /^(p|td)$/.test(name ?? '') && html.startsWith(`</${name}>`, index + piece.length)
    // The index makes each name unique, as in `p0` and `p9`. Without it, two neighbouring lists
    // would look like one when boxes are compared, and patterns such as `/^p\d/` expect a digit
    // behind the name.
    const own = name && !end ? [...path, name + index] : path
    if (!name || isPicture || isEmptyLine) {
      parts.push({ text: name ? '' : piece, path: own })
      starts.push(name ? index + piece.length : index)
    }
    if (!name) shown += piece
    else if (end) {
      // Takes off the innermost element without comparing names, so the HTML in the rows has to be
      // properly nested.
      path = path.slice(0, -1)
      // The last cell of a row has no tab behind it.
      shown += html.startsWith('</td></tr>', index) ? '' : (BREAKS[name] ?? '')
    } else if (!isPicture) path = own
  }
  // Behind a picture, which has no letters, `at` is 1.
  const offset = ({ part, at }: Place) => starts[part]! + Math.min(at, parts[part]!.text.length)
  return { reading: { shown, parts, endsLists: true } satisfies Reading, offset }
}

/** The text after all changes, with ⏎ for each new paragraph; or why it stays. */
function change(html: string, wanted: string) {
  const { reading, offset } = open(html)
  const { changes, refusal } = findChanges(reading, wanted)
  // An empty refusal means that the wanted text is the present one. It goes on to the next line,
  // where no changes leave the HTML as it was.
  if (refusal) return refusal
  // From the last change to the first, because each offset is an index in the HTML as it was. Of
  // two changes at the same place, the earlier one thus ends up in front.
  return changes.reduceRight((text, { from, to, words }) => {
    // The cut takes the markup between both places along. Where the bold 품절 moves to another line,
    // ` <b>품절` goes and its `</b>` stays, which is why that row expects a lone end tag.
    return text.slice(0, offset(from)) + words.replaceAll('\n', '⏎') + text.slice(offset(to))
  }, html)
}

/**
 * Three parts: `정가 `, the bold price, and the rest. From 32,000원 to 35,000원, the shared 3 and
 * `,000원` stay and the 2 alone is typed over, within the bold part. From 25,600원 to 28,000원, `5,6`
 * becomes `8,0`.
 */
const PRICES = '<p>정가 <b>32,000원</b>, 특가 25,600원</p>'
/**
 * In `shown`, the quotation looks like any other paragraphs. A line between its two belongs
 * inside, but one behind the last has no place unless a paragraph or an empty line follows the
 * quotation.
 */
const ORDER = '<p>주문</p><blockquote><p>언제 와요?</p><p>급해요</p></blockquote>'
/**
 * The empty cell is a part of its own, so it can be filled. `shown` has two tabs, one for each
 * row, and a wanted text with another number of them is refused as soon as a change touches a
 * cell.
 */
const SIZES = '<table><tr><td>M</td><td>95</td></tr><tr><td>L</td><td></td></tr></table><p>끝</p>'
/**
 * The empty paragraph is the blank line: `shown` has four line breaks between the two texts, where
 * neighbouring paragraphs have two.
 */
const SPACED = '<p>네</p><p></p><p>가능해요</p>'

// Each row has a name, the HTML, the wanted text, and either the HTML that should result or a
// pattern for the refusal.
test.each([
  [
    'two places, with a bold word',
    PRICES,
    '정가 35,000원, 특가 28,000원',
    '<p>정가 <b>35,000원</b>, 특가 28,000원</p>',
  ],
  [
    'a word behind a bold one',
    PRICES,
    '정가 32,000원, 여름 특가 25,600원',
    '<p>정가 <b>32,000원</b>, 여름 특가 25,600원</p>',
  ],
  ['a price beside a new label', '<p>정가 <b>32,000원</b></p>', '특가 28,000원', '<p>특가 <b>28,000원</b></p>'],
  ['a sentence that goes', '<p>앞이에요. 뒤예요. 끝.</p>', '앞이에요. 끝.', '<p>앞이에요. 끝.</p>'],
  ['a first word that goes', '<p>새 글</p><p><b>끝</b></p>', '글\n\n끝', '<p>글</p><p><b>끝</b></p>'],
  ['an emoji of several signs', '<p><b>가족</b> 👨‍👩‍👧</p>', '가족 👨‍👩‍👦', '<p><b>가족</b> 👨‍👩‍👦</p>'],
  ['a line between two', '<p>가</p><p><b>나</b></p>', '가\n\n다\n\n나', '<p>가⏎다</p><p><b>나</b></p>'],
  ['a line behind a bold one', '<p><b>가</b></p><p>나</p>', '가\n\n다\n\n나', '<p><b>가</b></p><p>다⏎나</p>'],
  ['a line above a heading', '<p>가</p><h2>나</h2>', '가\n\n다\n\n나', '<p>가⏎다</p><h2>나</h2>'],
  ['a first line above a heading', '<h2>가</h2><p>나</p>', '다\n\n가\n\n나', /빈 줄을/],
  ['a text below a picture', '<p><img></p>', '가', '<p><img>⏎가</p>'],
  [
    'a line between blank ones that goes',
    '<p>가</p><p></p><p>나</p><p></p><p>다</p>',
    '가\n\n다',
    '<p>가</p><p></p><p>다</p>',
  ],
  ['a line that goes', '<p>가</p><p>나</p><p><b>다</b></p>', '가\n\n다', '<p>가</p><p><b>다</b></p>'],
  [
    'a line below others that are all apart',
    SPACED,
    '네\n\n가능해요\n\n포장도 돼요',
    `${SPACED.slice(0, -4)}⏎⏎포장도 돼요</p>`,
  ],
  [
    'one below a tight text',
    `<p>문의</p>${SPACED}`,
    '문의\n\n네\n\n가능해요\n\n끝',
    `<p>문의</p>${SPACED.slice(0, -4)}⏎끝</p>`,
  ],
  [
    'bold prices that move on by a line',
    '<p>S <b>15,000원</b></p><p>M <b>16,000원</b></p>',
    'S 16,000원\n\nM 17,000원',
    '<p>S <b>16,000원</b></p><p>M <b>17,000원</b></p>',
  ],
  ['an entry', '<ul><li>컵</li><li>솥</li></ul>', '컵\n접시\n솥', '<ul><li>컵⏎접시</li><li>솥</li></ul>'],
  ['a line below a list', '<ul><li>컵</li></ul><p>끝</p>', '컵\n\n\n접시\n\n끝', '<ul><li>컵</li></ul><p>접시⏎끝</p>'],
  ['an answer within a quotation', ORDER, '주문\n\n언제 와요?\n\n내일요\n\n급해요', ORDER.replace('?', '?⏎내일요')],
  [
    'one above a signature',
    `${ORDER}<p>드림</p>`,
    '주문\n\n언제 와요?\n\n급해요\n\n네\n\n드림',
    `${ORDER}<p>네⏎드림</p>`,
  ],
  ['one in an empty line', `${ORDER}<p></p>`, '주문\n\n언제 와요?\n\n급해요\n\n네', `${ORDER}<p>네</p>`],
  ['one without a place', ORDER, '주문\n\n언제 와요?\n\n급해요\n\n네', /빈 줄을/],
  ['a word in a cell', SIZES, 'M (품절)\t95\nL\t\n\n끝', SIZES.replace('M', 'M (품절)')],
  ['an empty cell', SIZES, 'M\t95\nL\t100\n\n끝', SIZES.replace('<td></td>', '<td>100</td>')],
  ['a cell that is emptied', SIZES, 'M\t\nL\t\n\n끝', SIZES.replace('95', '')],
  ['a row without its tabs', SIZES, 'M (품절) 95\nL\n\n끝', /탭/],
  ['a new row', SIZES, 'M\t95\nL\t\nS\t90\n\n끝', /탭|빈 줄을/],
  ['a bold line that moves', '<p>가</p><p><b>나나</b></p><p>다</p>', '나나\n\n가\n\n다', /서식/],
  [
    'a link in a line that is joined with the next one',
    '<p>급하면 <a>문의</a>로.</p><p>사진도 보내 주시면 새 컵을 드려요.</p>',
    '급하면 문의로. 사진도 보내 주시면 새 컵을 드려요.',
    /서식/,
  ],
  ['a line of links that moves', '<p>가</p><p><a>지도</a> <a>전화</a></p><p>다</p>', '지도 전화\n\n가\n\n다', /서식/],
  [
    'a bold mark that moves to another line',
    '<p>흰색 <b>품절</b></p><p>파란색이에요</p>',
    '흰색\n\n파란색이에요 품절',
    '<p>흰색</b></p><p>파란색이에요 품절</p>',
  ],
  [
    'a line in a text with a blank one at its end',
    '<p>가</p><p><b>나</b></p><p></p>',
    '가\n\n새 글\n\n나',
    '<p>가⏎새 글</p><p><b>나</b></p><p></p>',
  ],
  [
    'bold prices in a table whose numbers are bold, too',
    '<table><tr><td><b>1</b></td><td><b>15,000원</b></td></tr><tr><td><b>2</b></td><td><b>30,000원</b></td></tr></table>',
    '1\t5,000원\n2\t31,000원',
    '<table><tr><td><b>1</b></td><td><b>5,000원</b></td></tr><tr><td><b>2</b></td><td><b>31,000원</b></td></tr></table>',
  ],
  [
    'a space in a bold word, and a new line',
    '<p><b>할 인</b> 안내</p><p>끝</p>',
    '할인 안내\n\n끝\n\n새 글',
    '<p><b>할인</b> 안내</p><p>끝⏎새 글</p>',
  ],
  [
    'an entry in a list between blank lines',
    '<p>가</p><p></p><ul><li><p>컵</p></li></ul><p></p><p>나</p>',
    '가\n\n컵\n\n접시\n\n나',
    '<p>가</p><p></p><ul><li><p>컵⏎접시</p></li></ul><p></p><p>나</p>',
  ],
  [
    'a paragraph in a quotation with blank lines',
    '<blockquote><p>가</p><p></p><p>나</p><p></p><p>다</p></blockquote>',
    '가\n\n\n나\n\n\n새 글\n\n\n다',
    '<blockquote><p>가</p><p></p><p>나⏎⏎새 글</p><p></p><p>다</p></blockquote>',
  ],
  ['a last line below a picture in a figure', '<p>가</p><figure><img></figure>', '가\n\n나', /빈 줄을/],
  ['one with a blank line above the picture', '<p>가</p><p></p><figure><img></figure>', '가\n\n나', /빈 줄을/],
  [
    'bold words in a sentence that is put in another way',
    '<p>3만 원부터 <b>무료 배송</b>이에요.</p><p>끝</p>',
    '무료 배송은 5만 원부터예요.\n\n끝',
    '<p><b>무료 배송</b>은 5만 원부터예요.</p><p>끝</p>',
  ],
  [
    'a bold line that moves with its hard space',
    '<p>가</p><p><b>나\u00a0나 </b></p><p>다</p>',
    '나 나\n\n가\n\n다',
    /서식/,
  ],
  ['a picture between words that go', '<p>가나<img>다라</p>', '가라', /사진/],
  ['a wholly new text', '<p>첫 줄</p><p><b>둘째</b></p>', '새\n\n글', /한 곳씩/],
  ['blank lines alone', '<p>가</p><p><b>나</b></p>', '가\n\n\n\n\n나', /빈 줄/],
])('%s', (_name, html, wanted, expected) => {
  // A pattern is a few words of a refusal in `text-changes.ts`, so rewording one there has to keep
  // them or change the rows. `서식`, `사진` and `한 곳씩` all occur in `ONE_BY_ONE`.
  if (typeof expected === 'string') expect(change(html, wanted)).toBe(expected)
  else expect(change(html, wanted)).toMatch(expected)
})

/** What is typed, from the last place to the first. */
function steps(html: string, wanted: string) {
  const { reading, offset } = open(html)
  // The first item is a slice of the HTML, so it includes tags where a change reaches over several
  // parts, and is empty where words are merely inserted.
  return findChanges(reading, wanted).changes.map(({ from, to, words, takesNext }) => [
    html.slice(offset(from), offset(to)),
    words,
    ...(takesNext ? ['Delete'] : []),
  ])
}

// The steps stand in the order of the text but are carried out from the last. In the first row, `환
// 신` gives way to 고객센터 while 교 and 청 still hold the link open; Delete then takes 청, and 교 goes at
// the end.
test.each([
  [
    'new words for a link go between its first and last letter, which then go',
    '<p>교환은 <a>교환 신청</a>에서</p>',
    '교환은 고객센터에서',
    [
      ['교', ''],
      ['환 신', '고객센터', 'Delete'],
    ],
  ],
  [
    'an emoji at the edge of a link is one letter',
    '<p><a>🛒 가기</a></p>',
    '🎁 받기',
    [
      ['🛒', ''],
      [' ', '🎁 받', 'Delete'],
    ],
  ],
  [
    'a line above one that begins with a link gets an empty line first',
    '<p><a>이벤트</a></p><p>끝</p>',
    '공지\n\n이벤트\n\n끝',
    [
      ['', '공지'],
      ['', '\n'],
    ],
  ],
  [
    'a sentence in place of one with a link begins in its plain words',
    '<p>신청은 <a>이벤트</a>에서 하세요.</p>',
    '어제 마감했어요.',
    [
      ['신청은 ', '어제 마감했어요.'],
      ['이벤트</a>에서 하세요.', ''],
    ],
  ],
  [
    'a sentence behind a link begins as a line of its own',
    '<p>쿠폰은 <a>이벤트</a></p><p>끝</p>',
    '쿠폰은 이벤트 서두르세요.\n\n끝',
    [
      ['</a></p><p>', ' '],
      ['', '\n서두르세요.'],
    ],
  ],
])('%s', (_name, html, wanted, expected) => {
  expect(steps(html, wanted)).toEqual(expected)
})

// Four line breaks in `SPACED` count as one blank line: (4 - 2) / 3 rounds to 1. Two count as
// none, so they shrink to one, unless other words are written and both texts have all their lines
// apart; then the wanted text stays as it is.
test.each([
  ['lines that are all apart', SPACED, '아니요\n\n품절이에요', '아니요\n\n품절이에요'],
  ['lines of which few are apart', `<p>문의</p>${SPACED}`, '아니요\n\n품절\n\n끝', '아니요\n품절\n끝'],
  ['mere paragraphs where only the blank lines go', SPACED, '네\n\n가능해요', '네\n가능해요'],
  ['lines as a look shows them', SPACED, '아니요\n\n\n\n\n품절이에요', '아니요\n\n품절이에요'],
])('a plain text that is written anew is spaced like %s', (_name, html, wanted, expected) => {
  // `true` says that a rewrite is needed anyway. With `false`, these rows would give `undefined`,
  // since none of them changes the blank lines in a way that asks for one by itself.
  expect(asWhole(open(html).reading, wanted, true)).toBe(expected)
})
