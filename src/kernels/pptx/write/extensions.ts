/*
 * Keeps the entries of an element's p:extLst, each found by its uri, making the list for the first
 * entry and dropping it with the last.
 */
import { type EditableElement, newElement } from '../xml/editable'

/** The extension with this address, made where there is none. */
export function extensionFor(root: EditableElement, uri: string): EditableElement {
  const list = root.ensure('p:extLst')
  const found = list.children.find(({ attributes }) => attributes.uri === uri)
  if (found) return found
  const added = newElement('p:ext', { uri })
  list.setChildren([...list.children, added])
  return added
}

export function removeExtension(root: EditableElement, uri: string): void {
  const list = root.child('p:extLst')
  const found = list?.children.find(({ attributes }) => attributes.uri === uri)
  // A missing list or uri changes nothing, so an already empty list stays.
  if (!list || !found) return
  list.drop(found)
  if (list.children.length === 0) root.remove('p:extLst')
}
