/** How a code with "[DBNum1]", "[DBNum2]" or "[DBNum3]" writes digits: plain, formal as on cheques, or full width. */
interface NumeralSet {
  readonly digits: string
  /** Ten, a hundred, a thousand. */
  readonly units: string
}

const SETS: Readonly<Record<1 | 2 | 3, NumeralSet>> = {
  1: { digits: '〇一二三四五六七八九', units: '十百千' },
  2: { digits: '零壹贰叁肆伍陆柒捌玖', units: '拾佰仟' },
  3: { digits: '０１２３４５６７８９', units: '十百千' },
}

/** Each digit by itself, as in years and decimals; other characters stay. */
export function numeralDigits(text: string, set: 1 | 2 | 3): string {
  return text.replace(/\d/g, (digit) => SETS[set].digits[Number(digit)]!)
}

/** A whole number as it is spoken: 一千二百三十四 for "1234". */
export function numeralNumber(digits: string, set: 1 | 2 | 3): string {
  const number = digits.replace(/^0+(?=\d)/, '')
  return number === '0' ? SETS[set].digits[0]! : spoken(number, SETS[set])
}

/** A day, month or hour, where ten to nineteen begin with "十". */
export function numeralOfDate(digits: string, set: 1 | 2 | 3): string {
  const text = numeralNumber(digits, set)
  return /^0*1\d$/.test(digits) ? text.slice(1) : text
}

function spoken(number: string, set: NumeralSet): string {
  for (const [length, unit] of [
    [8, '亿'],
    [4, '万'],
  ] as const) {
    if (number.length > length) {
      const rest = number.slice(-length)
      return spoken(number.slice(0, -length), set) + unit + restOf(rest, set)
    }
  }
  const unit = number.length > 1 ? set.units[number.length - 2]! : ''
  return set.digits[Number(number[0])]! + unit + restOf(number.slice(1), set)
}

/** What follows a unit: nothing for zeros alone, and one zero for any number of leading ones. */
function restOf(digits: string, set: NumeralSet): string {
  const number = digits.replace(/^0+/, '')
  if (number === '') return ''
  return (number.length < digits.length ? set.digits[0]! : '') + spoken(number, set)
}
