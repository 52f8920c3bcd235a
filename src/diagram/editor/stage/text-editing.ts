import { computed, type ComputedRef, nextTick, onScopeDispose, type ShallowRef, shallowRef, watch } from 'vue'
import type { VsdxElement, VsdxElementChanges, VsdxPage, VsdxTextFormat } from '../../model'
import { selectedLetters } from '../commands/letters'
import type { DiagramEditor } from '../editor-context'
import { letterFormat, textChanges, textOf, withLetterFormat } from '../element-text'
import { type FieldRange, selectedRange, selectRange } from './field-range'

/** The text that is being typed: of an element, or of one of the fields of its outline. */
export interface TypingPlace {
  readonly pageId: number
  readonly elementId: string
  readonly slotId?: string
}

export interface TextEditing {
  readonly place: Readonly<ShallowRef<TypingPlace | undefined>>
  /** The element that is typed into, as the drawing has it. */
  readonly element: ComputedRef<VsdxElement | undefined>
  /** The field in which the letters are; its component sets it. */
  readonly field: ShallowRef<HTMLElement | undefined>
  /** `letters` take the place of the text. */
  begin(elementId: string, options?: { readonly slotId?: string; readonly letters?: string }): boolean
  /** Writes what was typed into the drawing, and goes on. */
  flush(): void
  /** Writes it and leaves the text. */
  end(): void
}

const slotOf = (element: VsdxElement | undefined, slotId: string | undefined) =>
  element?.kind === 'shape' ? element.geometry?.textSlots?.find(({ id }) => id === slotId) : undefined

export function textAt(element: VsdxElement, slotId?: string): string {
  return slotId === undefined ? textOf(element) : (slotOf(element, slotId)?.text ?? '')
}

/** The last line break of an editable text only makes room for the caret. */
export const typedText = (field: HTMLElement): string => field.innerText.replaceAll('\r', '').replace(/\n$/, '')

export function useTextEditing(editor: DiagramEditor, focusStage: () => void): TextEditing {
  const { page, selection } = editor
  const place = shallowRef<TypingPlace>()
  const field = shallowRef<HTMLElement>()
  /** What the drawing knows of the text. */
  let written = ''

  const element = computed(() => {
    const { value: at } = place
    return at && page.value?.id === at.pageId ? page.value.elements.find(({ id }) => id === at.elementId) : undefined
  })

  function changesTo(target: VsdxElement, text: string, slotId: string | undefined): VsdxElementChanges {
    if (slotId === undefined) return textChanges(target, text)
    const { geometry } = target as Extract<VsdxElement, { kind: 'shape' }>
    const textSlots = geometry!.textSlots!.map((slot) => (slot.id === slotId ? { ...slot, text } : slot))
    return { geometry: { ...geometry!, textSlots } }
  }

  function flush() {
    const [{ value: at }, { value: target }, { value: node }] = [place, element, field]
    if (!at || !target || !node) return
    const text = typedText(node)
    if (text === written) return
    written = text
    editor.run([
      {
        type: 'element.update',
        pageId: at.pageId,
        elementId: at.elementId,
        changes: changesTo(target, text, at.slotId),
      },
    ])
  }

  function close() {
    place.value = undefined
    field.value = undefined
    range.value = undefined
    focusStage()
  }

  // Undone, or changed by somebody else.
  watch(element, (now) => {
    const { value: at } = place
    if (!at) return
    if (!now) return close()
    const text = textAt(now, at.slotId)
    if (text === written) return
    written = text
    if (field.value) field.value.textContent = text
  })

  const letters = selectedLetters(editor)
  /** Stays while the focus is on a command. */
  const range = shallowRef<FieldRange>()
  const noteRange = () => {
    const { value: node } = field
    if (node) range.value = selectedRange(node) ?? range.value
  }
  document.addEventListener('selectionchange', noteRange)
  onScopeDispose(() => document.removeEventListener('selectionchange', noteRange))
  function patchLetters(changes: VsdxTextFormat) {
    flush()
    const [{ value: at }, { value: target }, { value: chosen }] = [place, element, range]
    if (!at || !chosen || !target || target.kind === 'image') return
    const textRuns = withLetterFormat(target, chosen.from, chosen.to, changes)
    const { pageId, elementId } = at
    editor.run([{ type: 'element.update', pageId, elementId, changes: { textRuns } }])
    void nextTick(() => {
      field.value?.focus({ preventScroll: true })
      if (field.value) selectRange(field.value, chosen)
    })
  }
  watch([place, element, range], ([at, target, chosen]) => {
    const isPart =
      at?.slotId === undefined &&
      chosen !== undefined &&
      chosen.from < chosen.to &&
      (chosen.from > 0 || chosen.to < typedText(field.value!).length)
    letters.value =
      isPart && target && target.kind !== 'image'
        ? { format: letterFormat(target, chosen.from, chosen.to), patch: patchLetters }
        : undefined
  })

  return {
    place,
    element,
    field,
    begin(elementId, { slotId, letters } = {}) {
      const target = page.value?.elements.find(({ id }) => id === elementId)
      if (!target || target.kind === 'image' || target.locked || editor.isReadOnly.value) return false
      flush()
      selection.select([elementId], { single: true })
      written = textAt(target, slotId)
      place.value = { pageId: page.value!.id, elementId, ...(slotId !== undefined && { slotId }) }
      void nextTick(() => {
        const { value: node } = field
        if (!node) return
        if (letters !== undefined) node.textContent = letters
        node.focus({ preventScroll: true })
        const chosen = window.getSelection()
        chosen?.selectAllChildren(node)
        if (letters !== undefined) chosen?.collapseToEnd()
      })
      return true
    },
    flush,
    end() {
      if (!place.value) return
      flush()
      const { value: left } = element
      const pageId = place.value.pageId
      close()
      // Nobody would find an empty box for text again.
      const isInvisible = left?.kind === 'shape' && left.fill === 'transparent' && left.stroke === 'transparent'
      if (isInvisible && !textOf(left) && !left.geometry) {
        editor.run([{ type: 'elements.delete', pageId, elementIds: [left.id] }])
      }
    },
  }
}

const bare = new WeakMap<VsdxElement, { readonly slotId?: string; readonly shown: VsdxElement }>()

/** The page without the letters that stand in the field over it. */
export function pageWithoutText(page: VsdxPage, place: TypingPlace | undefined): VsdxPage {
  if (!place || place.pageId !== page.id) return page
  return {
    ...page,
    elements: page.elements.map((element) => {
      if (element.id !== place.elementId) return element
      const known = bare.get(element)
      if (known && known.slotId === place.slotId) return known.shown
      const shown = withoutText(element, place.slotId)
      bare.set(element, { ...(place.slotId !== undefined && { slotId: place.slotId }), shown })
      return shown
    }),
  }
}

function withoutText(element: VsdxElement, slotId: string | undefined): VsdxElement {
  if (slotId === undefined) return { ...element, text: undefined, textRuns: undefined } as VsdxElement
  const { geometry } = element as Extract<VsdxElement, { kind: 'shape' }>
  const textSlots = geometry!.textSlots!.map((slot) => (slot.id === slotId ? { ...slot, text: '' } : slot))
  return { ...element, geometry: { ...geometry!, textSlots } } as VsdxElement
}
