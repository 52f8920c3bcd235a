/*
 * Decides whether a layer is switched off in the catalogue's default settings; a membership of
 * type OCMD is resolved by recursion into its groups.
 */
import { isDict, type PdfFile, PdfRef, type PdfValue } from '@/kernels/pdf-core'

/** Whether a part of the page belongs to a layer that is switched off. */
export function isOnHiddenLayer(file: PdfFile, layer: PdfValue): boolean {
  const dict = file.get(layer)
  if (!isDict(dict)) return false
  if (file.name(dict.raw('Type')) === 'OCMD') {
    const groups = file.get(dict.raw('OCGs'))
    const members = Array.isArray(groups) ? (groups as readonly PdfValue[]) : [dict.raw('OCGs')]
    // One visible group is enough to keep the membership shown, and an empty list of groups hides
    // nothing.
    return members.length > 0 && members.every((member) => isOnHiddenLayer(file, member))
  }
  if (!(layer instanceof PdfRef)) return false
  const settings = file.dict(file.dict(file.catalog.raw('OCProperties'))?.raw('D'))
  const lists = (key: string) =>
    file.list(settings?.raw(key)).some((entry) => entry instanceof PdfRef && entry.number === layer.number)
  return lists('OFF') || (file.name(settings?.raw('BaseState')) === 'OFF' && !lists('ON'))
}
