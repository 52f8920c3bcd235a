import type { EditorI18n } from '@/ui/base'

/** Short for what is near: today the time, yesterday with that word, else the day. Nothing for no date. */
export function commentDate(date: string | undefined, i18n: EditorI18n, now = new Date()): string | undefined {
  const time = date ? new Date(date) : undefined
  if (!time || Number.isNaN(time.getTime())) return undefined
  const clock = i18n.date(time, { hour: '2-digit', minute: '2-digit' })
  const dayOf = (moment: Date) => Math.floor((moment.getTime() - moment.getTimezoneOffset() * 60_000) / 86_400_000)
  const days = dayOf(now) - dayOf(time)
  if (days === 0) return clock
  if (days === 1) {
    const yesterday = new Intl.RelativeTimeFormat(i18n.locale, { numeric: 'auto' }).format(-1, 'day')
    return `${yesterday.charAt(0).toLocaleUpperCase(i18n.locale)}${yesterday.slice(1)} ${clock}`
  }
  const isThisYear = time.getFullYear() === now.getFullYear()
  return i18n.date(time, { month: 'short', day: 'numeric', ...(!isThisYear && { year: 'numeric' }) })
}
