import { changeProperties, newEditableElement, type PackageEditor } from '@/ooxml'

const NAME = 'RecalcDocument'
const FORMAT = '{D5CDD505-2E9C-101B-9397-08002B2CF9AE}'

/** Tells other programs to compute again what depends on the values that were written. */
export function requestRecalculation(editor: PackageEditor): void {
  changeProperties(editor, 'custom', (root) => {
    if (root.child('op:property', 'name', NAME)) return
    const pid = Math.max(1, ...root.children.map(({ attributes }) => Number(attributes.pid) || 0)) + 1
    const value = newEditableElement('vt:bool', {}, [], 'true')
    root.insert(newEditableElement('op:property', { fmtid: FORMAT, pid, name: NAME }, [value]))
  })
}
