/*
 * Finds Korean and English expressions of time in a text and turns them into stretches of day
 * numbers. The patterns run over the text one after the other; what they can read is put on a list
 * and replaced by a mark whose letter is its place there. A second pass joins neighbouring marks
 * into ranges, which are added to the same list. Text and list therefore belong together: a mark
 * means nothing without its list, and reordering or shortening the list would make marks point to
 * other periods.
 */
import { dayOf, dayText, mondayOf, monthAround, parseDay, weekdayOf } from '../../shop/data/calendar.js'
import { HISTORY_DAYS } from '../../shop/data/history.js'

/** A stretch of days that a request mentions. */
export interface Period {
  ko: string
  en: string
  /**
   * Day numbers, with both ends included: a single day has the same number in both.
   */
  from: number
  to: number
  /** The same calendar unit, one earlier. */
  before?: [from: number, to: number]
  /** The words that it was read from. */
  words?: string
}

export const today = () => dayOf(Date.now())

const NUMBERS: Record<string, number> = {
  한: 1,
  하루: 1,
  두: 2,
  이틀: 2,
  세: 3,
  석: 3,
  사흘: 3,
  나흘: 4,
  닷새: 5,
  열흘: 10,
  보름: 15,
  네: 4,
  넉: 4,
  다섯: 5,
  여섯: 6,
  일곱: 7,
  열: 10,
  one: 1,
  two: 2,
  three: 3,
  four: 4,
  a: 1,
}
/**
 * Digits and number words both work: "12" gives 12 and "이틀" gives 2. Empty text gives 0 and an
 * unknown word NaN, both of which stretch turns down.
 */
export const numberOf = (text = '') => NUMBERS[text] ?? Number(text)
/** Numbers of days that have a word of their own. */
export const DAY_WORDS = '하루|이틀|사흘|나흘|닷새|열흘|보름'
/**
 * Sunday comes first, because the index is subtracted from what weekdayOf returns.
 */
const WEEKDAYS = '일월화수목금토'
/**
 * A month counts as 30 days here; calendar months are worked out by month instead.
 */
const DAYS_OF: [unit: RegExp, days: number, ko: string, en: string][] = [
  [/^(주|w)/, 7, '주', 'weeks'],
  [/^(달|개월|m)/, 30, '달', 'months'],
  [/^(일|d)/, 1, '일', 'days'],
]

export const daysIn = (unit = '') => DAYS_OF.find(([name]) => name.test(unit))?.[1] ?? 0

/**
 * The Monday and Sunday of the week that lies this many weeks before the day's own.
 */
const week = (day: number, weeks: number): [number, number] => [
  mondayOf(day) - 7 * weeks,
  mondayOf(day) - 7 * weeks + 6,
]
const month = (day: number, months: number): [number, number] => {
  const { first, last } = monthAround(day, -months)
  return [first, last]
}

/** The days up to today. */
export function lastDays(days: number, ko = `최근 ${days}일`, en = `the last ${days} days`): Period {
  // Today is one of the days, so 7 days begin 6 days ago.
  const to = today()
  return { ko, en, from: to - days + 1, to }
}

function calendarMonth(number: number): Period | null {
  // Looks from this month back through the eleven before it, so the latest such month is found: in
  // March, 12 means last December. A number such as 13 finds none.
  const first = [0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11].find((ago) => monthAround(today(), -ago).month === number)
  if (first === undefined) return null
  return named(`${number}월`, `month ${number}`, month(today(), first), month(today(), first + 1))
}

const dateText = (day: number) => {
  const [, month, date] = dayText(day).split('-')
  return `${Number(month)}월 ${Number(date)}일`
}

/** The latest such day that isn't in the future; without a month, that of this month or the last. */
function dateIn(month: string | undefined, which: string | undefined, date: number): number | null {
  const first = month ? calendarMonth(Number(month))?.from : monthAround(today(), which === '지난' ? -1 : 0).first
  if (first === undefined) return null
  const day = first + date - 1
  if (day <= today()) return day
  // Said on the 5th, a plain "20일" means the 20th of last month. With a month or "이번 달" beside it,
  // a future date gives null instead.
  return month || which ? null : monthAround(today(), -1).first + date - 1
}

/**
 * Gets the whole match followed by its groups, and today's number. Null leaves the words in the
 * text, where a later pattern may still read them.
 */
type Reader = (match: string[], day: number) => Period | null

/** The first pattern that matches at a place is used, so longer expressions come first. */
const PATTERNS: [RegExp, Reader][] = [
  // "12월 1일~10일", "1일부터 10일까지"
  [
    /(?:(\d{1,2})월 ?|(지난|이번) ?달 ?)?(?<!\d)(\d{1,2})일?(?: ?부터|에서| ?[~-]) ?(\d{1,2})일(?! ?(?:정도|쯤|안|간|동안|전|뒤|후|이내))(?: ?까지)?/,
    ([, month, which, first, last]) => {
      const from = dateIn(month, which, Number(first))
      // Counts the end from the same month's beginning: if the 1st is day 100, "1일~10일" ends at
      // 100 - 1 + 10 = 109.
      const to = from === null ? null : from - Number(first) + Number(last)
      return from === null || to === null || to < from
        ? null
        : {
            ko: `${dateText(from)}부터 ${dateText(to)}까지`,
            en: `${dayText(from)} to ${dayText(to)}`,
            from,
            to: Math.min(to, today()),
          }
    },
  ],
  [
    /(지난|이번) ?달 ?(\d{1,2})일|(?<![\d월] ?)(\d{1,2})일(?= ?부터)/,
    ([, which, date, plain]) => {
      const day = dateIn(undefined, which, Number(date ?? plain))
      return day === null ? null : named(dateText(day), dayText(day), [day, day], [day - 1, day - 1])
    },
  ],
  [
    /(지지난|지난|저번|이번) ?주 ?([월화수목금토일])요일/,
    ([, which = '', name = ''], day) => {
      // The place in this list is the number of weeks to go back.
      const weeks = ['이번', '지난', '지지난'].indexOf(which === '저번' ? '지난' : which)
      // The shift by 6 makes Monday 0 and Sunday 6, to fit weeks that begin on Monday.
      const date = mondayOf(day) - 7 * weeks + ((WEEKDAYS.indexOf(name) + 6) % 7)
      return date <= day ? named(`${which}주 ${name}요일`, dayText(date), [date, date], [date - 7, date - 7]) : null
    },
  ],
  [
    /(?:지지난|저저번) ?주(?!말)|2주 ?전/,
    (_, day) => named('지지난주', 'the week before last', week(day, 2), week(day, 3)),
  ],
  [
    /(지난|저번|last)? ?(?:요번|이번)? ?주말(?! ?까지)|(last )?(?:this |the )?weekend/,
    ([, ko, en], day) => {
      const saturday = mondayOf(day) + 5
      // Before Saturday, the weekend without further words is the one that has passed. From
      // Saturday on, it is the current one, unless the text says last.
      const isOver = saturday > day || ko || en
      const first = isOver ? saturday - 7 : saturday
      return named(isOver ? '지난 주말' : '이번 주말', 'the weekend', [first, first + 1], [first - 7, first - 6])
    },
  ],
  [
    /(?:(\d{1,2})월 ?|(지난) ?달 ?|이번 ?달 ?)?(첫|둘|두|셋|세|넷|네|다섯) ?(?:번 ?)?째 ?주(?!문)/,
    ([, number, last, word = ''], day) => {
      const month = number ? calendarMonth(Number(number))?.from : monthAround(day, last ? -1 : 0).first
      if (month === undefined) return null
      // A month's first week is the one that holds its first Thursday.
      const monday =
        mondayOf(month + 3) + 7 * ['첫', '둘두', '셋세', '넷네', '다섯'].findIndex((one) => one.includes(word))
      // The first week can begin in the month before: when the 1st is a Tuesday, the 4th is a
      // Friday, and its Monday is the day before the 1st. So the name gives the actual date.
      const ko = `${dateText(monday)}부터 한 주`
      return monday <= day
        ? named(ko, `the week of ${dayText(monday)}`, [monday, monday + 6], [monday - 7, monday - 1])
        : null
    },
  ],
  [/(?:지난|저번|전) ?주(?!말|문|일)|last week/, (_, day) => named('지난주', 'last week', week(day, 1), week(day, 2))],
  [/(?:이번|요번|금) ?주(?!말|문|일)|this week/, (_, day) => named('이번 주', 'this week', week(day, 0), week(day, 1))],
  [/(?:지지난|저저번) ?달/, (_, day) => named('지지난달', 'the month before last', month(day, 2), month(day, 3))],
  [/(?:지난|저번|전) ?달|전월|last month/, (_, day) => named('지난달', 'last month', month(day, 1), month(day, 2))],
  [/(?:이번|요번) ?달|이달|당월|this month/, (_, day) => named('이번 달', 'this month', month(day, 0), month(day, 1))],
  [
    /크리스마스|성탄절|christmas/,
    (_, day) => {
      // Until 25 December this year's Christmas lies ahead, and the words stay in the text.
      const last = dateOfYear(day, 0, '12-25')
      return last <= day ? named('크리스마스', 'Christmas', [last, last], [last - 1, last - 1]) : null
    },
  ],
  [/올해|금년|this year/, (_, day) => ({ ko: '올해', en: 'this year', from: dateOfYear(day), to: day })],
  [
    /작년|지난 ?해|last year/,
    (_, day) => ({ ko: '작년', en: 'last year', from: dateOfYear(day, 1), to: dateOfYear(day) - 1 }),
  ],
  [/그저께|그제|엊그제/, (_, day) => named('그저께', 'two days ago', [day - 2, day - 2], [day - 3, day - 3])],
  [/어제|어저께|yesterday/, (_, day) => named('어제', 'yesterday', [day - 1, day - 1], [day - 2, day - 2])],
  [/오늘|금일|today/, (_, day) => named('오늘', 'today', [day, day], [day - 1, day - 1])],
  [/일주일|1주일|한 주(?!문)|past week/, () => lastDays(7)],
  [
    new RegExp(`(?:최근|지난|요) ?(${DAY_WORDS})|(${DAY_WORDS}) ?(?:간|동안|치)|(보름)`),
    ([, recent, during, half]) => lastDays(numberOf(recent ?? during ?? half)),
  ],
  [/past month/, () => lastDays(30)],
  [
    /(?:최근|지난|요) ?(\d+|한|두|세|석|네|넉|다섯|여섯|일곱|열) ?(일|주|달|개월)(?:일)?(?! ?전)|(?:last|past) (\d+|two|three|four) (days|weeks|months)/,
    ([, ko, unitKo, en, unitEn]) => stretch(numberOf(ko ?? en), unitKo ?? unitEn ?? ''),
  ],
  [
    /(\d+|한|두|석|세) ?(일|주|달|개월)(?:일)?(?= ?(?:간|동안|치|안))|(한) ?(달)(?! ?전)/,
    ([, count, unit, one, whole]) => stretch(numberOf(count ?? one), unit ?? whole ?? ''),
  ],
  [
    /(\d{1,2})월 ?(\d{1,2})일|(?<![\d/])(\d{1,2})\/(\d{1,2})(?![\d/])/,
    ([, monthKo, dateKo, slashMonth, slashDate]) => {
      const [number, date] = [monthKo ?? slashMonth, dateKo ?? slashDate]
      const found = calendarMonth(Number(number))
      const day = found && found.from + Number(date) - 1
      // The month's own end is a limit too, so "2월 31일" doesn't slip into March.
      return day && day <= Math.min(found.to, today())
        ? named(`${number}월 ${date}일`, `${number}/${date}`, [day, day], [day - 1, day - 1])
        : null
    },
  ],
  [/(?<!\d)(\d{1,2})월(?:달)?(?! ?\d+ ?일)/, ([, number]) => calendarMonth(Number(number))],
  [
    /(?:지난 ?주? ?)?([월화수목금토일])요일(?!별)/,
    ([, name = ''], day) => {
      // Goes back 1 to 7 days. On a Wednesday, Friday is (3 - 5 + 7) % 7 = 5 days ago; Wednesday
      // itself gives 0, which becomes 7, so today isn't meant.
      const ago = (weekdayOf(day) - WEEKDAYS.indexOf(name) + 7) % 7 || 7
      return named(`${name}요일`, dayText(day - ago), [day - ago, day - ago], [day - ago - 7, day - ago - 7])
    },
  ],
]

const dateOfYear = (day: number, ago = 0, date = '01-01') =>
  parseDay(`${Number(dayText(day).slice(0, 4)) - ago}-${date}`)!

/**
 * Cuts the end at today, so the current week or month holds no future days. The stretch before it
 * keeps its full length.
 */
function named(ko: string, en: string, [from, to]: [number, number], before: [number, number]): Period {
  return { ko, en, from, to: Math.min(to, today()), before }
}

function stretch(count: number, unit: string): Period | null {
  const found = DAYS_OF.find(([name]) => name.test(unit))
  // Also catches a count that is NaN.
  if (!found || !count) return null
  const [, days, ko, en] = found
  // One month takes the default name, which speaks of 30 days. Otherwise "2주" becomes 14 days
  // named "최근 2주".
  if (days === 30 && count === 1) return lastDays(30)
  return lastDays(count * days, `최근 ${count}${ko}`, `the last ${count} ${en}`)
}

/** Stands in the text where a period was, followed by a letter for its place in the list. */
export const PERIOD_MARK = '§'
/**
 * The character code of "a", which stands for the first period.
 */
const FIRST_LETTER = 97
/**
 * An empty letter has the code NaN and so gives undefined, which takePeriods uses for ranges with
 * a single mark.
 */
export const periodAt = (periods: readonly Period[], letter = '') => periods[letter.charCodeAt(0) - FIRST_LETTER]

/**
 * Holds exactly one group. The joining step takes the first two groups as letters, so further
 * groups in a range pattern have to be non-capturing.
 */
const MARK = `${PERIOD_MARK}([a-z])`
/** "March of this year" is one period, also where the latest March was that of another year. */
function monthOfYear(year: Period, month: Period): Period | null {
  if (!/^(?:올해|작년)$/.test(year.ko) || !/^\d+월|달$/.test(month.ko)) return null
  // A month inside the year stays as it is, with its earlier unit for comparison; a moved one has
  // none.
  if (month.from >= year.from && month.from <= year.to) return month
  const days = month.from > year.to ? -365 : 365
  return { ko: `${year.ko} ${month.ko}`, en: month.en, from: month.from + days, to: month.to + days }
}

/** "From the 1st to the 10th", "up to yesterday", "since last week". */
const RANGES: [RegExp, (first: Period, last: Period | undefined, day: number) => Period | null][] = [
  [new RegExp(`${MARK}의? ?${MARK}`), (year, month) => monthOfYear(year, month!)],
  [
    new RegExp(`${MARK} ?(?:부터|[~-]|에서(?= ?${PERIOD_MARK}. ?까지)) ?${MARK}(?: ?까지)?`),
    (first, last, day) => ({
      ko: `${first.ko}부터 ${last!.ko}까지`,
      en: `${first.en} to ${last!.en}`,
      from: first.from,
      to: last!.to < first.from ? day : last!.to,
    }),
  ],
  [
    new RegExp(`${MARK} ?(?:부터|이후로?)(?: ?(?:지금|현재) ?까지)?`),
    (first, _, day) => ({ ko: `${first.ko}부터 오늘까지`, en: `${first.en} to today`, from: first.from, to: day }),
  ],
  [
    new RegExp(`${MARK} ?까지`),
    (last) => {
      // Without a beginning, the range starts with the month in which it ends: on 10 March, "어제까지"
      // means 1 to 9 March. A period that begins before that month keeps its own start.
      const from = Math.min(last.from, monthAround(last.to).first)
      return { ko: `${dateText(from)}부터 ${last.ko}까지`, en: `${dayText(from)} to ${last.en}`, from, to: last.to }
    },
  ],
]

/** Replaces the periods in a text by marks. */
export function takePeriods(text: string): { text: string; periods: Period[] } {
  const periods: Period[] = []
  const mark = (period: Period, words: string) => {
    // The words of a range contain marks themselves. They are resolved before storing, so
    // withoutMarks gets the original text back in one pass.
    periods.push({ ...period, words: withoutMarks(words, periods) })
    return `${PERIOD_MARK}${String.fromCharCode(FIRST_LETTER + periods.length - 1)}`
  }
  let rest = text
  for (const [pattern, read] of PATTERNS) {
    // The last two arguments are the position and the whole text, which are cut off here. A named
    // group in a pattern would add a third and shift them.
    rest = rest.replace(new RegExp(pattern, 'g'), (...args) => {
      const period = read(args.slice(0, -2) as string[], today())
      return period ? mark(period, args[0]) : args[0]
    })
  }
  for (const [pattern, join] of RANGES) {
    // With a single mark in the pattern, the third argument is the position, a number, rather than
    // a letter; hence the type test below.
    rest = rest.replace(new RegExp(pattern, 'g'), (words: string, first: string, last: unknown) => {
      const joined = join(periodAt(periods, first)!, periodAt(periods, typeof last === 'string' ? last : ''), today())
      return joined ? mark(joined, words) : words
    })
  }
  // Periods that were joined into a range stay on the list, so that the other letters remain
  // right. Those still in use are the ones marked in the text.
  return { text: rest, periods }
}

/** The text as it was before its periods were taken out. */
export const withoutMarks = (text: string, periods: readonly Period[]) =>
  text.replace(new RegExp(MARK, 'g'), (mark, letter: string) => periodAt(periods, letter)?.words ?? mark)

/**
 * The history counts today: if it had 100 days, a period from 99 days ago would fit and one from
 * 100 days ago would be too old. The start alone decides, even if the end is recent.
 */
export const isTooOld = ({ from }: Period) => from <= today() - HISTORY_DAYS
export const daysOf = ({ from, to }: Pick<Period, 'from' | 'to'>) => ({ from: dayText(from), to: dayText(to) })
