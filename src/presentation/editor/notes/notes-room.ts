import type { DeckBinding } from '../deck-binding'

/** Whether there is anything to show or write below the slide: readers of a presentation without notes need no room for them. */
export const hasNotesRoom = ({ isEditable, document }: Pick<DeckBinding, 'isEditable' | 'document'>): boolean =>
  isEditable.value ||
  document.value?.slides.some(({ notes }) => notes?.some(({ runs }) => runs.some(({ text }) => text !== ''))) === true
