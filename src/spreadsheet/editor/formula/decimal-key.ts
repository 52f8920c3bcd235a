import { regionOf } from '@/text/numbers'

/**
 * The key for decimals on a number pad writes what the keyboard's country put there, which isn't always the sign that
 * parts decimals: on French ones "12.5" would become the twelfth of May. It types the sign of the workbook's region.
 */
export function takeDecimalKey(event: KeyboardEvent, locale: string | undefined): void {
  const { code, key, target, ctrlKey, metaKey, altKey } = event
  if (code !== 'NumpadDecimal' || !/^[.,]$/.test(key) || ctrlKey || metaKey || altKey) return
  const { decimalSeparator } = regionOf(locale)
  // Fields for numbers know both signs.
  const isNumberField = target instanceof HTMLInputElement && target.type === 'number'
  if (key === decimalSeparator || !/^[.,]$/.test(decimalSeparator) || isNumberField) return
  event.preventDefault()
  document.execCommand('insertText', false, decimalSeparator)
}
