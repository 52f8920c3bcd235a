import { DOCUMENT_SCOPE, parseScopeId, scopeId } from '@/core/collaboration'

/** Blocks of a Word document, as every participant holds them. */
export interface BlockHold {
  readonly blockIds: readonly string[]
  /** The whole document. */
  readonly exclusive: boolean
}

export const scopesOfBlocks = ({ blockIds, exclusive }: BlockHold): readonly string[] =>
  exclusive ? [DOCUMENT_SCOPE] : blockIds.map((id) => scopeId(['block', id]))

export function blocksOfScopes(scopes: readonly string[]): BlockHold {
  const tokens = scopes.map(parseScopeId)
  return {
    blockIds: tokens.flatMap(([first]) => (first?.name === 'block' && first.key !== undefined ? [first.key] : [])),
    exclusive: tokens.some(({ length }) => length === 0),
  }
}

/** What a lease, a refusal or a participant says of blocks; taken from the scopes where it says nothing. */
export function blockHoldOf(
  { scopes, blockIds, exclusive }: Partial<BlockHold> & { readonly scopes?: readonly string[] | undefined },
  usual: BlockHold = { blockIds: [], exclusive: false },
): BlockHold {
  const derived = scopes ? blocksOfScopes(scopes) : usual
  return { blockIds: blockIds ?? derived.blockIds, exclusive: exclusive ?? derived.exclusive }
}
