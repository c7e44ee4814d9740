/*
 * Checks the two decisions around rewriting an answer: whether its jargon makes a rewrite
 * worthwhile, and whether the finished rewrite may replace the draft. Both are pure functions of
 * text, so each row is one input and its verdict.
 */
import { describe, expect, it } from 'vitest'
import { keepsEssentials, needsHumanize } from './answer-essentials.js'

/**
 * Has 39 characters, one below the minimum of 40, so any text added to it passes the length check.
 */
const LONG = '이번 주 쿠폰을 정리했고 손님에게 보낼 문구도 함께 다듬어 두었어요. '

describe('an answer is rewritten', () => {
  it.each([
    ['a commit before a particle', `${LONG}a1b2c3d로 올렸어요.`, true],
    ['a pull request', `${LONG}PR #12를 열었어요.`, true],
    ['a tool', `${LONG}list_meta_campaigns를 썼어요.`, true],
    ['a revision', `${LONG}00042-x7f가 떴어요.`, true],
    ['words of the workshop', `${LONG}브랜치를 머지했어요.`, true],
    ['code marks in sentences', `${LONG}\`가\`와 \`나\`와 \`다\`를 봤어요.`, true],
    ['values to copy', `${LONG}\n\`가-1\`\n\`나-2\`\n  \`다-3\`  `, false],
    ['amounts and dates', `${LONG}12840000원, 20260401부터예요.`, false],
    ['everyday words', `${LONG}나머지는 머지않아 끝나요.`, false],
    ['code', `${LONG}\n\`\`\`\na1b2c3d\n\`\`\``, false],
    ['a short answer', 'PR #12를 열었어요.', false],
  ])('%s: %s', (_, text, expected) => expect(needsHumanize(text)).toBe(expected))
})

describe('a rewrite may take the place of an answer', () => {
  // `PR #812` is jargon, so its number may vanish from the rewrite. 1,284,000 must stay, with or
  // without commas.
  const draft =
    'PR #812를 머지했고 쿠폰 1,284,000원어치를 보냈어요. SPRING-24로 확인하세요. 자세한 내용은 https://shop.example/c/7.\n`서울시 1길`'
  const good = '쿠폰 1284000원어치를 보냈어요.\nhttps://shop.example/c/7\n`서울시 1길`\nSPRING-24'
  it.each([
    ['nothing is lost', good, true],
    ['a link is lost', good.replace('https://shop.example/c/7', ''), false],
    ['a code is changed', good.replace('SPRING-24', 'SPRING-2'), false],
    ['an address is lost', good.replace('`서울시 1길`', ''), false],
    ['an amount is changed', good.replace('1284000', '1284'), false],
    ['a number is new', `${good}\n35명이 받았어요.`, false],
    ['a link is new', `${good}\nhttps://other.example`, false],
    ['hardly a word is left', '끝났어요', false],
  ])('%s', (_, rewrite, expected) => expect(keepsEssentials(draft, rewrite)).toBe(expected))

  it('only with a code that stands after a hyphen', () => {
    // The code is read as `VIP5`, without the hyphen. Its single digit isn't a required number, so
    // only the check of copyable values notices the loss.
    const rewrites = ['쿠폰 VIP5를 만들었어요.', '쿠폰을 만들었어요.']
    expect(rewrites.map((rewrite) => keepsEssentials('새 쿠폰-VIP5를 만들었어요.', rewrite))).toEqual([true, false])
  })
})
