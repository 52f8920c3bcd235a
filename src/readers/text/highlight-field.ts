/*
 * Keeps an editor's syntax colours in a state field. Short texts are coloured anew within each
 * change. In longer ones the marks only move along with the edits, until the view plugin that the
 * field brings with it sees a pause and dispatches an effect that makes the field colour the whole
 * text again.
 */
import { StateEffect, StateField, type Text } from '@codemirror/state'
import { Decoration, EditorView, ViewPlugin, type DecorationSet } from '@codemirror/view'
import { highlightCode, highlightedRanges, longestHighlightedText } from './highlight'

/** Longer texts keep their colours where they are while someone types, and get new ones in a pause. */
const highlightedAtOnce = 20_000
const typingPause = 150

const refresh = StateEffect.define<null>()

/** Colours the editor's text by the language of its file name. */
export function createHighlightField(fileName: string, language?: string): StateField<DecorationSet> {
  return StateField.define<DecorationSet>({
    create: ({ doc }) => decorate(doc, fileName, language),
    update(decorations, { docChanged, changes, state, effects }) {
      // The refresh changes no text, so it has to be noticed before the test for changes below
      // returns the old marks.
      if (effects.some((effect) => effect.is(refresh))) return decorate(state.doc, fileName, language)
      if (!docChanged) return decorations
      if (state.doc.length > highlightedAtOnce) return decorations.map(changes)
      return decorate(state.doc, fileName, language)
    },
    provide: (field) => [EditorView.decorations.from(field), refreshInPauses],
  })
}

function decorate(document: Text, fileName: string, language?: string): DecorationSet {
  if (document.length > longestHighlightedText) return Decoration.none
  const { html, highlighted } = highlightCode(document.toString(), { fileName, language })
  if (!highlighted) return Decoration.none
  const marks = new Map<string, Decoration>()
  // Ranges with the same classes share one decoration.
  const markOf = (className: string) => {
    let mark = marks.get(className)
    if (!mark) marks.set(className, (mark = Decoration.mark({ class: className })))
    return mark
  }
  // Decoration.set expects sorted ranges, and highlightedRanges yields them in text order.
  return Decoration.set(highlightedRanges(html).map(({ from, to, className }) => markOf(className).range(from, to)))
}

const refreshInPauses = ViewPlugin.define((view) => {
  let timer: ReturnType<typeof setTimeout> | undefined
  return {
    update({ docChanged, state }) {
      if (!docChanged) return
      // The old timer goes before the length is tested, so a text that has just become short
      // leaves no refresh behind.
      clearTimeout(timer)
      const { length } = state.doc
      if (length <= highlightedAtOnce || length > longestHighlightedText) return
      timer = setTimeout(() => view.dispatch({ effects: refresh.of(null) }), typingPause)
    },
    // A timer that outlived the view would dispatch to a destroyed one.
    destroy: () => clearTimeout(timer),
  }
})
