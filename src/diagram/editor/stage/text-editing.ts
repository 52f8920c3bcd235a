import { computed, type ComputedRef, nextTick, onScopeDispose, type ShallowRef, shallowRef, watch } from 'vue'
import { caretAfter } from '@/text/differences'
import { followSelection, textForField, typedText } from '@/ui/base'
import { openTypedField, type TypedField } from '@/ui/document'
import {
  changesWithin,
  type Matrix,
  ownBand,
  type VsdxElement,
  type VsdxElementChanges,
  type VsdxPage,
  type VsdxTextFormat,
} from '../../model'
import { hiddenVsdxWords } from '../../render'
import { nextLetters, selectedLetters, typedMember } from '../commands/letters'
import type { DiagramEditor } from '../editor-context'
import { letterFormat, memberOf, textOf, withLetterFormat } from '../element-text'
import { heightForText, isTextBox } from '../new-elements'
import type { TypingPlace } from '../typed-texts'
import { type FieldRange, selectedRange, selectRange } from './field-range'
import { laneNameFormat } from './lane-names'
import { rowGrowthActions } from './lanes'
import { pastedLetters } from './pasted-letters'

export interface TextEditing {
  readonly place: Readonly<ShallowRef<TypingPlace | undefined>>
  /** The element, or member of one, that is typed into, as the drawing has it. */
  readonly element: ComputedRef<VsdxElement | undefined>
  /** How the groups around it turn it on the page. */
  readonly around: ComputedRef<Matrix | undefined>
  /** The field in which the letters are; its component sets it. */
  readonly field: ShallowRef<HTMLElement | undefined>
  /** `letters` take the place of the text. */
  begin(
    elementId: string,
    options?: { readonly memberId?: string; readonly slotId?: string; readonly letters?: string },
  ): boolean
  /** The browser pastes the letters; bold and other emphasis come after them. */
  paste(data: DataTransfer): void
  /** Writes what was typed into the drawing, and goes on. */
  flush(): void
  /** The same, as the person has paused: what comes then is undone by itself. */
  rest(): void
  /** Writes it and leaves the text. */
  end(): void
}

export function useTextEditing(editor: DiagramEditor, focusStage: () => void): TextEditing {
  const { page, selection } = editor
  const { texts } = editor.presence
  const place = shallowRef<TypingPlace>()
  const field = shallowRef<HTMLElement>()
  let typed: TypedField | undefined
  /** As it was before anything was typed. */
  let begun: VsdxElement | undefined

  const whole = computed(() => {
    const { value: at } = place
    return at && page.value?.id === at.pageId ? page.value.elements.find(({ id }) => id === at.elementId) : undefined
  })
  const found = computed(() => whole.value && memberOf(whole.value, place.value?.memberId))
  const element = computed(() => found.value?.member)

  const flush = () => typed?.write()

  /** Changes of others come in where they don't touch what is being typed, and the caret stays at its letters. */
  function open(node: HTMLElement, at: TypingPlace) {
    let isComposing = false
    const show = (text: string, isOwn = false) => {
      const before = typedText(node)
      if (text === before) return
      const chosen = document.activeElement === node ? selectedRange(node) : undefined
      node.textContent = textForField(text)
      const move = (at: number) => caretAfter(at, before, text, isOwn)
      if (chosen) selectRange(node, { from: move(chosen.from), to: move(chosen.to) })
    }
    typed = openTypedField(texts, at, {
      read: () => typedText(node),
      show,
      isComposing: () => isComposing,
      hasCaret: true,
    })
    node.addEventListener('compositionstart', () => (isComposing = true))
    node.addEventListener('compositionend', () => {
      isComposing = false
      typed?.follow()
      formatNext()
    })
    node.addEventListener('input', () => isComposing || formatNext())
  }
  watch(field, (node) => node && place.value && open(node, place.value), { flush: 'sync' })
  function leave() {
    typed?.leave()
    typed = undefined
  }

  function close() {
    const hadKeys = field.value?.contains(document.activeElement)
    leave()
    place.value = undefined
    field.value = undefined
    range.value = undefined
    emphasis.value = undefined
    if (hadKeys) focusStage()
  }

  // Undone, or changed by somebody else.
  // What was written and undone at once leaves the element as it was, but not the field.
  watch([element, editor.drawing.revision], ([now]) => {
    if (!place.value) return
    if (now) typed?.follow()
    else close()
  })
  // A new shape or a found one is chosen: what is typed next is meant for that.
  watch(selection.elementIds, (ids) => {
    if (place.value && !ids.includes(place.value.elementId)) end()
  })

  const member = typedMember(editor)
  watch(place, (at) => {
    member.value = at?.memberId === undefined ? undefined : { elementId: at.elementId, memberId: at.memberId }
  })
  const letters = selectedLetters(editor)
  /** Stays while the focus is on a command. */
  const range = shallowRef<FieldRange>()
  /** Emphasis that was chosen at the caret, for what is typed there next. */
  const emphasis = shallowRef<{ readonly at: number; readonly length: number; readonly format: VsdxTextFormat }>()
  const noteRange = () => {
    const { value: node } = field
    if (!node) return
    range.value = selectedRange(node) ?? range.value
    const { value: chosen } = emphasis
    const hasMoved = chosen && range.value?.from !== chosen.at && typedText(node).length === chosen.length
    if (hasMoved) emphasis.value = undefined
  }
  const listening = new AbortController()
  followSelection(noteRange, listening.signal)
  onScopeDispose(() => listening.abort())
  const patchLetters = (changes: VsdxTextFormat) =>
    range.value && formatParts([{ ...range.value, format: changes }], range.value)
  function formatParts(
    parts: readonly (FieldRange & { readonly format: VsdxTextFormat })[],
    chosen: FieldRange,
    continuesStep = false,
  ) {
    flush()
    const [{ value: at }, { value: target }] = [place, element]
    if (!at || !target || target.kind === 'image') return
    const { textRuns } = parts.reduce(
      (content, { from, to, format }) => ({ ...content, textRuns: withLetterFormat(content, from, to, format) }),
      target,
    )
    const { pageId, elementId, memberId } = at
    const changed = changesWithin(whole.value!, memberId, { textRuns })
    const update = { type: 'element.update', pageId, elementId, changes: changed } as const
    if (continuesStep) editor.drawing.run([update], { continuesStep })
    else editor.run([update])
    void nextTick(() => {
      field.value?.focus({ preventScroll: true })
      if (field.value) selectRange(field.value, chosen)
    })
  }
  /** The first letters that are typed after emphasis was chosen get it; others take after them. */
  function formatNext() {
    const { value: chosen } = emphasis
    const caret = chosen && field.value && selectedRange(field.value)
    if (!caret) return
    emphasis.value = undefined
    if (caret.from > chosen.at) formatParts([{ from: chosen.at, to: caret.from, format: chosen.format }], caret, true)
  }
  const next = nextLetters(editor)
  watch([place, element, range, emphasis], ([at, target, caret, chosen]) => {
    const length = field.value ? typedText(field.value).length : 0
    const isCaret = at?.slotId === undefined && caret !== undefined && caret.from === caret.to && length > 0
    if (!isCaret || !target || target.kind === 'image') {
      next.value = undefined
      return
    }
    // Letters that the drawing hasn't yet look like those before them.
    const before = Math.min(caret.from, textOf(target).length)
    const { bold, italic, underline, strikethrough, smallCaps } = letterFormat(
      target,
      Math.max(0, before - 1),
      Math.max(1, before),
    )
    const format = { bold, italic, underline, strikethrough, smallCaps, ...chosen?.format }
    next.value = {
      format,
      choose: (changes) => (emphasis.value = { at: caret.from, length, format: { ...chosen?.format, ...changes } }),
    }
  })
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

  /** The name of a box on which others stand is read at its top. */
  function raiseHiddenWords({ id: pageId, elements }: VsdxPage, whole: VsdxElement, id: string) {
    const shape = memberOf(whole, id)?.member
    if (shape?.kind !== 'shape' || ownBand(shape) || hiddenVsdxWords(elements, id) < 0.3) return
    const isMember = id !== whole.id
    const write = (changes: VsdxElementChanges) =>
      editor.drawing.run([{ type: 'element.update', pageId, elementId: whole.id, changes }], { continuesStep: true })
    const raised = changesWithin(whole, isMember ? id : undefined, { verticalAlignment: 'top' })
    const tried = elements.map((one) => (one === whole ? ({ ...one, ...raised } as VsdxElement) : one))
    if (hiddenVsdxWords(tried, id) === 0) write(raised)
    else if (isMember && !textOf(whole)) {
      // The group's own words stand in front of all members.
      const { text, textFormat } = shape
      write({ ...changesWithin(whole, id, { text: undefined, textRuns: undefined }), text, textFormat })
    }
  }

  function end() {
    if (!place.value) return
    const isEmpty = !field.value || typedText(field.value) === ''
    leave()
    const [{ value: left }, { value: on }, { value: group }] = [element, page, whole]
    const { pageId, elementId, memberId, slotId } = place.value
    close()
    const before = begun && memberOf(begun, memberId)?.member
    const isNew = left && before && slotId === undefined && textOf(left) && !textOf(before)
    if (isNew && group && on) raiseHiddenWords(on, group, memberId ?? elementId)
    if (memberId !== undefined) return
    // Nobody would find an empty box for text again.
    const isInvisible = left !== undefined && isTextBox(left)
    if (isInvisible && isEmpty && !textOf(left) && !left.geometry) {
      editor.run([{ type: 'elements.delete', pageId, elementIds: [left.id] }])
    } else if (left?.kind === 'shape' && !left.rotation && !editor.isReadOnly.value) {
      if (left === begun) return
      const textFormat = on && laneNameFormat(on, left, before?.kind === 'shape' ? before : undefined)
      if (textFormat) {
        const smaller = { type: 'element.update', pageId, elementId: left.id, changes: { textFormat } } as const
        return void editor.drawing.run([smaller], { continuesStep: true })
      }
      const height = heightForText(left)
      // Words that were a little too high before aren't higher with another one among them.
      const usual = before?.kind === 'shape' && !isNew ? heightForText(before) : 0
      if (height <= Math.max(left.height, usual)) return
      const row = on && rowGrowthActions(on, left, height, editor.view.autoSizePage.value)
      const box = { type: 'element.update', pageId, elementId: left.id, changes: { height } } as const
      if (row ?? isInvisible) editor.drawing.run(row ?? [box], { continuesStep: true })
    }
  }

  return {
    place,
    element,
    around: computed(() => found.value?.around),
    field,
    begin(elementId, { memberId, slotId, letters } = {}) {
      const target = page.value?.elements.find(({ id }) => id === elementId)
      if (!target || target.kind === 'image' || target.locked || editor.isReadOnly.value) return false
      leave()
      if (place.value?.elementId !== elementId) begun = target
      selection.select([elementId], { single: true })
      place.value = {
        pageId: page.value!.id,
        elementId,
        ...(memberId !== undefined && { memberId }),
        ...(slotId !== undefined && { slotId }),
      }
      void nextTick(() => {
        const [{ value: node }, { value: at }] = [field, place]
        if (!node || !at) return
        // Begun again in a field that is still there, as by a double tap beside the letters.
        if (!typed) open(node, at)
        if (letters !== undefined) node.textContent = letters
        node.focus({ preventScroll: true })
        const chosen = window.getSelection()
        chosen?.selectAllChildren(node)
        if (letters !== undefined) chosen?.collapseToEnd()
      })
      return true
    },
    paste(data) {
      const { value: node } = field
      const chosen = node && selectedRange(node)
      const html = data.getData('text/html')
      if (!chosen || !html || place.value?.slotId !== undefined) return
      const { from } = chosen
      const { text, parts } = pastedLetters(data.getData('text/plain'), html)
      if (parts.length === 0) return
      setTimeout(() => {
        const to = from + text.length
        if (field.value !== node || typedText(node).slice(from, to) !== text) return
        const placed = parts.map((part) => ({ ...part, from: from + part.from, to: from + part.to }))
        formatParts(placed, { from: to, to }, true)
      })
    },
    flush,
    rest() {
      flush()
      texts.rest()
    },
    end,
  }
}

const bare = new WeakMap<VsdxElement, { readonly place: TypingPlace; readonly shown: VsdxElement }>()

/** The page without the letters that stand in the field over it. */
export function pageWithoutText(page: VsdxPage, place: TypingPlace | undefined): VsdxPage {
  if (!place || place.pageId !== page.id) return page
  return {
    ...page,
    elements: page.elements.map((element) => {
      if (element.id !== place.elementId) return element
      const known = bare.get(element)
      if (known?.place === place) return known.shown
      const { memberId, slotId } = place
      const typed = memberOf(element, memberId)?.member
      const shown = typed
        ? ({ ...element, ...changesWithin(element, memberId, withoutText(typed, slotId)) } as VsdxElement)
        : element
      bare.set(element, { place, shown })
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
