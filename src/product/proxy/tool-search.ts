import { Ajv, type ValidateFunction } from 'ajv'
import { SEARCH_TOOL } from './search-tools.js'
import type { CatalogTool } from './shop-gate.js'

const DEFAULT_FOUND = 3
const order = new Intl.Collator('en')

/** Keyed weakly by the definitions, so that a replaced catalog's validators are freed with it. */
const validators = new WeakMap<object, ValidateFunction>()

function validatorOf(tool: CatalogTool) {
  const known = validators.get(tool)
  if (known) return known
  // An instance keeps every schema that it has compiled, so each definition gets its own.
  const ajv = new Ajv({
    strict: false,
    validateFormats: false,
    validateSchema: false,
    unicodeRegExp: false,
    logger: false,
  })
  const validate = ajv.compile(tool.inputSchema ?? {})
  validators.set(tool, validate)
  return validate
}

/** Returns what is wrong with the arguments of a call; null when they match the tool's schema. */
export function validateCall(tool: CatalogTool | undefined, values: unknown): string | null {
  if (!tool) return '현재 사용할 수 있는 도구 목록에 없어요. 도구를 다시 검색해 주세요.'
  try {
    const validate = validatorOf(tool)
    if (validate(values)) return null
    const { instancePath, keyword } = validate.errors![0]!
    return `도구 인자가 입력 스키마와 맞지 않아요: ${instancePath || '/'} ${keyword}. 검색 결과의 입력 스키마를 확인해 주세요.`
  } catch {
    return '도구 입력 스키마를 확인하지 못했어요. 실행하지 않았어요.'
  }
}

function scoreOf({ name, title, description }: CatalogTool, terms: readonly string[]) {
  const [inName, inTitle, inDescription] = [name, title, description].map((text) => String(text ?? '').toLowerCase())
  return terms.reduce((sum, term) => {
    if (inName === term) return sum + 20
    if (inName!.includes(term)) return sum + 6
    if (inTitle!.includes(term)) return sum + 4
    return sum + (inDescription!.includes(term) ? 1 : 0)
  }, 0)
}

/** Finds tools by words, best matches first, with their full definitions. Without words it lists all. */
export function searchTools(catalog: readonly CatalogTool[], values: unknown) {
  if (validateCall(SEARCH_TOOL, values)) throw new Error('검색 인자를 확인해 주세요. limit은 1~5예요.')
  const {
    query = '',
    offset = 0,
    limit = DEFAULT_FOUND,
  } = values as { query?: string; offset?: number; limit?: number }
  const terms = query.toLowerCase().split(/\s+/).filter(Boolean)
  const found = catalog
    .map((tool) => ({ tool, score: scoreOf(tool, terms) }))
    .filter(({ score }) => terms.length === 0 || score > 0)
    .sort((one, other) => other.score - one.score || order.compare(one.tool.name, other.tool.name))
  return {
    total: found.length,
    offset,
    hasMore: offset + limit < found.length,
    tools: found.slice(offset, offset + limit).map(({ tool }) => tool),
  }
}
