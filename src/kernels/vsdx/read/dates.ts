import { type VsdxPage, withRuns } from '@/diagram/model'
import { fieldText } from './field-text'

/** Dates that texts show, by the formulas that give them: when the drawing was opened or written, and saved last. */
export type DrawingDates = Readonly<Record<'NOW()' | 'DOCLASTSAVE()', Date | undefined>>

export const isDateFormula = (formula: string): boolean => formula === 'NOW()' || formula === 'DOCLASTSAVE()'

/** Files hold the time of day that it was where they were written. */
const localTime = (date: Date) =>
  new Date(date.getTime() - date.getTimezoneOffset() * 60_000).toISOString().replace(/\..*/, '')

/** The pages with these dates in their texts. Pages without any stay the same records. */
export function withDates(pages: readonly VsdxPage[], dates: DrawingDates): readonly VsdxPage[] {
  const times = new Map(Object.entries(dates).map(([formula, date]) => [formula, date && localTime(date)]))
  return pages.map((page) => {
    const elements = page.elements.map((element) =>
      withRuns(element, (run) => {
        const { dataField } = run
        const date = dataField?.date === undefined ? undefined : times.get(dataField.name)
        const text = date === undefined ? run.text : fieldText(date, dataField!.format, dataField!.unit)
        return text === run.text ? run : { ...run, text, dataField: { ...dataField!, date: date! } }
      }),
    )
    return elements.some((element, i) => element !== page.elements[i]) ? { ...page, elements } : page
  })
}
