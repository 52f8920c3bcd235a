/*
 * Builds the state that one comparison shares: the change marks, the access to the original's
 * content and the tokenizer, bundled with the scope into the object that the block and inline
 * steps work with.
 */
import { indexNodes, type InlineNode, type WordDocument } from '@/word/model'
import type { BlockComparison } from './block-redline'
import { ChangeMarks } from './change-marks'
import { OriginalContent } from './original-content'
import type { ComparisonOptions, ComparisonScope } from './scope'
import { type Token, Tokenizer } from './tokens'

/** What all steps of a comparison share: how its changes are marked, and what has been taken apart before. */
export function beginComparison(
  original: WordDocument,
  revised: WordDocument,
  scope: ComparisonScope,
  options: ComparisonOptions,
  nextId?: () => string,
) {
  const { granularity = 'word' } = options
  const marks = new ChangeMarks(options, new Set(indexNodes(revised.blocks).keys()), nextId)
  const originals = new OriginalContent(original, revised, marks)
  const tokenizer = new Tokenizer(scope, granularity, options.pictureKey)
  // Keyed by the list object itself: the same list gets its tokens once, an equal copy is taken
  // apart again, and a list changed in place would keep its old tokens.
  const tokens = new WeakMap<readonly InlineNode[], readonly Token[]>()
  const comparison: BlockComparison = {
    scope,
    granularity,
    marks,
    originals,
    tokensOf(nodes) {
      let found = tokens.get(nodes)
      if (!found) tokens.set(nodes, (found = tokenizer.inlines(nodes)))
      return found
    },
    adopt: (nodes) => originals.inlines(nodes),
  }
  return { comparison, marks, originals, tokenizer }
}
