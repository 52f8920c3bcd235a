/*
 * Writes dates and file sizes in the editor's language.
 */
import type { EditorI18n } from '@/ui/base'

export const moment = (i18n: EditorI18n, date: string): string =>
  Number.isNaN(Date.parse(date)) ? date : i18n.date(date, { dateStyle: 'medium', timeStyle: 'short' })

export function fileSize(i18n: EditorI18n, bytes: number): string {
  const units = ['byte', 'kilobyte', 'megabyte', 'gigabyte'] as const
  // Zero counts as 1 here, since its logarithm is -Infinity; 5,000,000 gives step 2, megabytes.
  const step = Math.min(3, Math.floor(Math.log2(Math.max(1, bytes)) / 10))
  return i18n.number(bytes / 1024 ** step, {
    style: 'unit',
    unit: units[step],
    maximumFractionDigits: step > 1 ? 1 : 0,
  })
}
