/*
 * Chooses the string a text run displays. A run without a field type keeps its text, a slide
 * number comes from the context, and a date type picks a set of Intl options from a table by the
 * digits after "datetime". Whenever the context lacks the value or the type is unknown, the run's
 * stored text is the answer.
 */
import type { PptxRun } from '../../model'

export interface FieldContext {
  readonly slideNumber?: number
  readonly fieldDate?: Date
  readonly fieldDateLocale?: string
  readonly fieldDateTimeZone?: string
}

const day = { day: 'numeric' } as const
const hours = { hour: '2-digit', minute: '2-digit', hour12: false } as const

/** Parts of a date by the number of its field. */
const FORMS: Readonly<Record<string, Intl.DateTimeFormatOptions>> = {
  '1': { year: 'numeric', month: 'numeric', ...day },
  '2': { weekday: 'long', year: 'numeric', month: 'long', ...day },
  '3': { year: 'numeric', month: 'long', ...day },
  '4': { year: '2-digit', month: 'numeric', ...day },
  '5': { year: '2-digit', month: 'short', day: '2-digit' },
  '6': { year: '2-digit', month: 'short', ...day },
  '7': { year: '2-digit', month: 'short' },
  '8': { year: 'numeric', month: 'numeric', ...day, hour: 'numeric', minute: '2-digit' },
  '9': { hour: 'numeric', minute: '2-digit' },
  '10': { hour: 'numeric', minute: '2-digit', second: '2-digit' },
  '11': hours,
  '12': { ...hours, second: '2-digit' },
  '13': { year: '2-digit', month: 'short', day: '2-digit', ...hours },
}

/** What a run shows: the number of its slide, the date, or its own text. */
export function resolveFieldText(run: Pick<PptxRun, 'text' | 'fieldType'>, context: FieldContext): string {
  const { text, fieldType } = run
  if (!fieldType) return text
  if (fieldType === 'slidenum') return context.slideNumber === undefined ? text : String(context.slideNumber)
  // The digits may be absent: "datetime4" yields "4", while "datetimeFigureOut" yields an empty
  // string, which finds no entry and so takes form 1.
  const form = /^datetime(\d*)/i.exec(fieldType)?.[1]
  const { fieldDate, fieldDateLocale = 'en-US', fieldDateTimeZone: timeZone } = context
  // Intl throws a RangeError on an invalid date, hence the NaN check.
  if (form === undefined || !fieldDate || Number.isNaN(fieldDate.getTime())) return text
  return new Intl.DateTimeFormat(fieldDateLocale, { ...(FORMS[form] ?? FORMS['1']), timeZone }).format(fieldDate)
}
