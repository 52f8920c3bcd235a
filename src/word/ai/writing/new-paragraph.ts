import type { AiCommandInput } from '@/core/ai'
import { findBlock, type WordDocument } from '@/word/model'

/** The style that a call gives to a paragraph. */
const styleIn = (commands: readonly AiCommandInput[], blockId: string): string | undefined =>
  commands
    .map(({ type, blockIds, format }) =>
      type === 'paragraph.format' && (blockIds as readonly string[]).includes(blockId)
        ? (format as { readonly styleId?: string }).styleId
        : undefined,
    )
    .findLast((styleId) => styleId !== undefined)

/**
 * A new paragraph looks like the one beside it, down to what that has beyond its style. One that the same call gives a style
 * of its own has the look of that: a heading below a centred caption isn't centred.
 */
export function withLookOfItsStyle(
  document: WordDocument,
  command: AiCommandInput,
  commands: readonly AiCommandInput[],
): AiCommandInput {
  const { type, id, after, before, inheritTypography } = command
  if (type !== 'paragraph.insert' || typeof id !== 'string' || inheritTypography !== undefined) return command
  const styleId = styleIn(commands, id)
  const near = (after ?? before) as string | undefined
  const block = near === undefined ? document.blocks.at(-1) : findBlock(document, near)
  const around = (near && styleIn(commands, near)) ?? (block?.type === 'paragraph' ? block.styleId : undefined)
  if (styleId === undefined || around === undefined || around === styleId) return command
  return { ...command, inheritTypography: false }
}
