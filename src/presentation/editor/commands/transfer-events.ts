/*
 * Handles copy, cut, paste and file drops for the editor. The event's target decides whether text,
 * slides or elements are meant, and events in input fields or dialogs are left to the browser.
 * Media files are tried first; what remains goes to the clipboard or is inserted as pictures.
 */
import { failureText } from '@/ui/base'
import { dataTransferImages } from '@/ui/canvas'
import type { PresentationEditor } from '../editor-context'
import { isMediaFile } from './insert-commands'

/** What the page tells of copying, pasting and dropping, anywhere in the editor. */
export function useTransferEvents(
  { deck, insert, clipboard, view, i18n }: PresentationEditor,
  isInRail: (target: Element) => boolean,
) {
  const subjectOf = ({ target }: Event) => {
    const node = target instanceof Element ? target : document.activeElement
    // This comes before the other checks, so a field inside the rail or an edited text still keeps
    // its own copy and paste.
    if (!node || node.closest('input, textarea, .qrn-kit-pptx-node-typing, [role="dialog"]')) return undefined
    if (node.closest('[data-editor-editing]')) return 'text' as const
    return isInRail(node) ? ('slides' as const) : ('elements' as const)
  }
  /** Films and sounds that come from outside as files. False when there are none. */
  function takeMedia(event: Event, data: DataTransfer | null): boolean {
    const files = Array.from(data?.files ?? []).filter(isMediaFile)
    if (files.length === 0 || !deck.isEditable.value) return false
    // The event has to be stopped before the first await, while the browser still heeds it.
    event.preventDefault()
    event.stopPropagation()
    void (async () => {
      // One after the other, in the order of the files. A failure ends the loop and is shown as
      // the deck's message; files inserted before it stay.
      for (const file of files) await insert.media(file)
    })().catch((error: unknown) => (deck.message.value = failureText(i18n.value, error, 'pptx')))
    return true
  }
  return {
    onCopy(event: ClipboardEvent) {
      const subject = subjectOf(event)
      if (!subject) return
      if (!clipboard.copyTo(event.clipboardData, subject)) return
      event.preventDefault()
      // Cutting removes the subject only after copying has succeeded. In a deck that can't be
      // edited, a cut just copies.
      if (event.type === 'cut' && deck.isEditable.value) clipboard.takeOut(subject)
    },
    onPaste(event: ClipboardEvent) {
      // takeMedia stands last because it acts: once it returns true it has already stopped the
      // event and begun inserting.
      if (!subjectOf(event) || !deck.isEditable.value || takeMedia(event, event.clipboardData)) return
      event.preventDefault()
      void clipboard.pasteFrom(event.clipboardData)
    },
    async dropFiles(event: DragEvent) {
      if (takeMedia(event, event.dataTransfer)) return
      const pictures = dataTransferImages(event.dataTransfer)
      if (!pictures.length || !deck.isEditable.value) return
      event.preventDefault()
      event.stopPropagation()
      // Pictures land where they were dropped only on the stage; elsewhere the pointer has no
      // place on the slide, and no position is passed.
      const isOnStage = event.target instanceof Node && !!view.scroller.value?.contains(event.target)
      await insert.pictures(pictures, isOnStage ? view.toSlide(event) : undefined)
    },
  }
}
