export { editableFragment as fragment, EditableElement, EditablePart, newEditableElement as newElement } from '@/ooxml'
