import { shallowRef, type ShallowRef } from 'vue'
import { workInSlices } from '@/core/artifacts'
import { findParagraph, paragraphsOf, paragraphText, type WordDocument } from '@/word/model'
import type { WordTransaction } from '@/word/session'

export interface DocumentStatistics {
  /** Paragraphs, those in tables included. */
  readonly blocks: number
  readonly words: number
  /** Every character of the plain text, one between two paragraphs included. */
  readonly characters: number
}

interface Counts {
  readonly words: number
  readonly characters: number
}

/** East Asian letters count one by one, everything else from blank to blank. */
const WORD =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]|[^\s\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]+/gu
const HAS_LETTER = /[\p{L}\p{N}]/u

export function countText(text: string): Counts {
  let words = 0
  for (const [word] of text.matchAll(WORD)) if (HAS_LETTER.test(word)) words++
  return { words, characters: text.length }
}

/** Counts of the open document. One keystroke counts its paragraph again, not the document. */
export interface DocumentStatisticsState {
  readonly statistics: Readonly<ShallowRef<DocumentStatistics>>
  refreshStatistics(): void
  updateStatistics(transaction: WordTransaction): void
}

export function useDocxDocumentStatistics(document: () => WordDocument): DocumentStatisticsState {
  const statistics = shallowRef<DocumentStatistics>({ blocks: 0, words: 0, characters: 0 })
  let byParagraph = new Map<string, Counts>()
  /** A count of the whole document that isn't done. */
  let counting: object | undefined

  /** Short documents are counted at once, long ones in parts between which the page lives on. */
  function refreshStatistics() {
    const run = (counting = {})
    byParagraph = new Map()
    const paragraphs = paragraphsOf(document())
    let [next, words, characters] = [0, 0, 0]
    void workInSlices(() => {
      if (run !== counting) return false
      const paragraph = paragraphs[next]
      if (paragraph) {
        const counts = countText(paragraphText(paragraph))
        byParagraph.set(paragraph.id, counts)
        words += counts.words
        characters += counts.characters
        next++
        return true
      }
      counting = undefined
      statistics.value = { blocks: next, words, characters: characters + Math.max(0, byParagraph.size - 1) }
      return false
    })
  }

  /** The paragraphs to count again; nothing when only a full count is sure. */
  function changedParagraphs({ commands, affectedNodeIds }: WordTransaction): ReadonlySet<string> | undefined {
    const changed = new Set<string>()
    for (const command of commands) {
      if (command.type === 'text.insert' && !/[\r\n]/.test(command.text)) changed.add(command.at.blockId)
      else if (command.type === 'text.delete' && command.range.anchor.blockId === command.range.focus.blockId) {
        changed.add(command.range.anchor.blockId)
      } else if (command.type === 'paragraph.split') {
        for (const id of [command.at.blockId, ...affectedNodeIds]) if (findParagraph(document(), id)) changed.add(id)
      } else if (command.type !== 'text.format' && command.type !== 'selection.set') return undefined
    }
    return changed
  }

  function updateStatistics(transaction: WordTransaction) {
    const changed = counting ? undefined : changedParagraphs(transaction)
    if (!changed) return refreshStatistics()
    const isSplit = transaction.commands.some(({ type }) => type === 'paragraph.split')
    let { blocks, words, characters } = statistics.value
    for (const id of changed) {
      const paragraph = findParagraph(document(), id)
      const before = byParagraph.get(id)
      if (!paragraph || (!before && !isSplit)) return refreshStatistics()
      const counts = countText(paragraphText(paragraph))
      byParagraph.set(id, counts)
      if (!before) blocks++
      words += counts.words - (before?.words ?? 0)
      characters += counts.characters - (before?.characters ?? -1)
    }
    statistics.value = { blocks, words, characters }
  }

  return { statistics, refreshStatistics, updateStatistics }
}
