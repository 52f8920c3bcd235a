import { editableElement, editableFragment, type EditableElement } from '@/ooxml'
import type { XmlNode } from '../xml-tree'

/**
 * An element of a part that is written anew. What isn't set stays exactly as the file has it. `node` is undefined for an
 * element that the file doesn't have. `prefix` is the main namespace's, often "".
 */
export const sourceElement = (source: string, node: XmlNode | undefined, name: string, prefix = ''): EditableElement =>
  node ? editableElement(source, node) : editableFragment(`<${prefix && `${prefix}:`}${name}/>`, name)
