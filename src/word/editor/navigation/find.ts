import { computed, shallowRef, type ComputedRef } from 'vue'
import type { EditorFindSource } from '@/ui/tools'
import type { TextHighlight } from '@/word/canvas'
import { type DocxCommand, findParagraph, type FindOptions, lockedSpans, type TextRange } from '@/word/model'
import type { DocxEditorController } from '../editor-context'

export interface DocxMatch {
  readonly id: string
  readonly blockId: string
  readonly start: number
  readonly end: number
  readonly text: string
  readonly preview: string
}

export interface DocxFind {
  readonly findSource: EditorFindSource<DocxMatch>
  readonly findTextHighlights: ComputedRef<readonly TextHighlight[]>
}

export function useDocxFind(
  editor: Pick<DocxEditorController, 'snapshot' | 'controller' | 'readonlySurface' | 'revealText' | 'applyChange'>,
): DocxFind {
  const matches = shallowRef<readonly DocxMatch[]>([])
  const activeId = shallowRef('')

  const findSource: EditorFindSource<DocxMatch> = {
    capability: () => ({ replace: !editor.readonlySurface.value }),
    revision: () => editor.snapshot.value.document,
    async search(query, { limit }) {
      const found = editor.controller.findMatches(query, {}, limit)
      return { matches: found.matches, total: found.total }
    },
    describe({ id, preview, text }) {
      const start = preview.indexOf(text)
      return { id, label: preview, ...(start < 0 ? {} : { labelRange: [start, start + text.length] as const }) }
    },
    reveal: ({ blockId, start, end }) => editor.revealText(blockId, start, end),
    highlight(found, id) {
      matches.value = found
      activeId.value = id
    },
    replaceOne({ blockId, start, end, text }, replacement) {
      const range = { anchor: { blockId, offset: start }, focus: { blockId, offset: end } }
      return replace(text, replacement, { matchCase: true }, { range }) ? 1 : 0
    },
    replaceAll(query, replacement) {
      const { document } = editor.snapshot.value
      // Lists are made of the text, and stay until they are updated. Locked text stays too.
      const count = editor.controller.findMatches(query, {}).matches.filter(({ blockId, start, end }) => {
        const paragraph = findParagraph(document, blockId)
        if (!paragraph || paragraph.generatedList) return false
        return !lockedSpans(document.contentControls, paragraph).some((span) => start < span.end && end > span.start)
      }).length
      return count && replace(query, replacement, {}) ? count : 0
    },
  }

  /** What comes in looks like what it replaces. */
  function replace(query: string, replacement: string, options: FindOptions, scope?: { readonly range: TextRange }) {
    const type = 'text.replaceAll'
    // Queries of spaces alone are taken for none, but people do make one space of two.
    const isBlank = query.trim() === ''
    const command: DocxCommand = isBlank
      ? {
          type,
          query: `(?:${query})`,
          replacement: replacement.replaceAll('$', '$$$$'),
          options: { ...options, useRegExp: true },
        }
      : { type, query, replacement, options }
    return editor.applyChange({ ...command, ...(scope && { scope }) }, { source: 'user' })
  }

  return {
    findSource,
    findTextHighlights: computed(() =>
      matches.value.map(({ id, blockId, start, end }) => ({
        blockId,
        start,
        end,
        kind: 'find',
        active: id === activeId.value,
      })),
    ),
  }
}
