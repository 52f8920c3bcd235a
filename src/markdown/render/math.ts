import { escapeHtml } from './html-text'

/** A formula as its source, marked so that it reads as one piece. */
export function renderMath(source: string, isDisplay: boolean): string {
  const sign = isDisplay ? '$$' : '$'
  return escapeHtml(`${sign}${source}${sign}`)
}
