import type { Scalar } from '../store'

/** A value as text, without any format. */
export function plainText(value: Scalar): string {
  if (value === null) return ''
  return typeof value === 'boolean' ? String(value).toUpperCase() : String(value)
}
