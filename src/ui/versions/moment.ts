/*
 * Formats a date for people; an unreadable one stays unchanged.
 */
import type { EditorI18n } from '@/ui/base'

export const moment = (i18n: EditorI18n, date: string): string =>
  Number.isNaN(Date.parse(date)) ? date : i18n.date(date, { dateStyle: 'medium', timeStyle: 'short' })
