import { commonEastAsianLanguage, eastAsianLanguageOf, isEastAsianLanguage } from '@/text/scripts'
import { walkInlineNodes, type WordBlock, type WordDocument, type WordSettings } from '@/word/model'
import type { DrawnSettings } from './settings'

type Found = string | undefined

/** What blocks and lists of them show. They never change, so that after an edit only what is new is read. */
const seen = new WeakMap<object, Found>()

function languageIn(blocks: readonly WordBlock[]): Found {
  if (seen.has(blocks)) return seen.get(blocks)
  let found: Found
  for (const block of blocks) {
    if (!seen.has(block)) seen.set(block, languageOf(block))
    found = commonEastAsianLanguage(found, seen.get(block))
    if (found === 'ja') break
  }
  seen.set(blocks, found)
  return found
}

function languageOf(block: WordBlock): Found {
  let found: Found
  walkInlineNodes([block], (node) => {
    if (node.type === 'text') found = commonEastAsianLanguage(found, eastAsianLanguageOf(node.text))
    if (node.type !== 'inlineDrawing') return
    for (const { textBlocks } of node.elements)
      if (textBlocks) found = commonEastAsianLanguage(found, languageIn(textBlocks))
  })
  return found
}

const drawn = new WeakMap<WordSettings, DrawnSettings>()

/**
 * The settings by which a document is laid out and drawn. Where they name no East Asian language, its letters tell it: the
 * first answer stays, also for notes and pieces of the document, so that nothing changes its look while somebody types.
 */
export function drawnSettings({
  settings,
  blocks = [],
}: Pick<WordDocument, 'settings'> & Partial<WordDocument>): WordSettings {
  if (!settings || isEastAsianLanguage(settings.eastAsianLanguage)) return settings
  const known = drawn.get(settings)
  if (known) return known
  const __layoutSeenLanguage = languageIn(blocks)
  if (__layoutSeenLanguage === undefined) return settings
  const next = { ...settings, __layoutSeenLanguage }
  drawn.set(settings, next)
  return next
}
