/*
 * Builds a shop's skills as named sets of text files, from its names and products at the time of
 * the call.
 */
import type { ShopData } from './data/shops.js'

/**
 * Extra files are spread last, so one called SKILL.md would replace the generated text.
 */
const skill = (name: string, description: string, rules: string[], files = {}) => ({
  name,
  files: {
    'SKILL.md': `---\nname: ${name}\ndescription: ${description}\n---\n\n${rules.map((rule) => `- ${rule}\n`).join('')}`,
    ...files,
  },
})

/** How a shop wants its recurring work done. */
export const skillsOf = ({ shop, products }: ShopData) => [
  skill(
    `${shop.id}-voice`,
    `${shop.koreanName}의 말투로 고객에게 보낼 문구를 쓸 때 써요.`,
    ['해요체로 짧게 써요.', '상품 이름은 references/products.md에 적힌 그대로 써요.'],
    { 'references/products.md': products.map(({ name }) => `- ${name}\n`).join('') },
  ),
  skill('weekly-report', `${shop.koreanName}의 주간 보고를 만들 때 써요.`, [
    '월요일부터 일요일까지를 한 주로 봐요.',
    '매출, 광고, 메시지 순서로 쓰고 지난주와 비교해요.',
  ]),
]
