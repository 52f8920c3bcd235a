import type { EditorI18n } from './editor-i18n'

/** "12 KB" or "3.4 MB"; never less than 1 KB. */
export function fileSizeText(i18n: EditorI18n, bytes: number): string {
  if (bytes < 1024 * 1000) return `${i18n.number(Math.max(1, Math.round(bytes / 1024)))} KB`
  return `${i18n.number(bytes / 1024 ** 2, { maximumFractionDigits: 1 })} MB`
}
