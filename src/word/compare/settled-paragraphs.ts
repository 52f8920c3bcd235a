import { childrenOf, inlineLength, type InlineNode, type ParagraphBlock, type RevisionNode } from '@/word/model'
import type { CommonChanges } from './common-changes'
import { matchSequences } from './match-sequences'
import { contentBefore, readPendingChanges } from './pending-changes'
import { similarity, type Token } from './tokens'

/** Insertions that share less aren't the same one, unless they stand in the same place. */
const ALIKE = 0.5

/** Names the change that a piece of text belongs to, which counts as accepted while copies are combined. */
const PENDING = Symbol('pending')

type Piece = InlineNode & { readonly [PENDING]?: RevisionNode }

/** Whether text is new in this copy, while the other one has it as if it had always been there. */
export const isStillPending = (node: InlineNode): boolean => (node as Piece)[PENDING] !== undefined

/** Neighbours that are new in this copy by the same change, or not new. */
export const byPendingChange = (nodes: readonly InlineNode[]) =>
  inRows(nodes.map((node) => ({ node, of: (node as Piece)[PENDING] })))

/** Two copies of the same paragraphs, in which the changes that one of them accepted already count as accepted. */
export interface SettledParagraphs {
  readonly originals: readonly ParagraphBlock[]
  readonly reviseds: readonly ParagraphBlock[]
  /** The revised paragraphs, or what was made of them, with those changes pending again. */
  reopen(paragraph: ParagraphBlock): ParagraphBlock
}

/** What is known of the changes in some paragraphs. */
export interface KnownChanges {
  /** Who wrote them, where they were new before there were two copies. */
  readonly author?: string | undefined
  readonly common?: CommonChanges | undefined
}

const textChanges = (nodes: readonly InlineNode[]): readonly RevisionNode[] =>
  nodes.flatMap((node) => {
    const inside = textChanges(childrenOf(node) ?? [])
    return node.type === 'revision' && node.changeType !== 'format' ? [node, ...inside] : inside
  })

/** Neighbours that one person struck and wrote at once. */
const replacementsIn = (changes: readonly RevisionNode[]): readonly (readonly RevisionNode[])[] =>
  changes.slice(1).flatMap((change, index) => {
    const last = changes[index]!
    const isOne = last.author === change.author && last.date === change.date && last.changeType !== change.changeType
    return isOne ? [[last, change]] : []
  })

/**
 * Insertions that both copies have: each may have changed them since there are two, and added to them. What the author of a
 * new paragraph wrote in it is one insertion, whenever that was: a copy gives it the paragraph's date.
 */
function sharedInsertions(
  originals: readonly ParagraphBlock[],
  reviseds: readonly ParagraphBlock[],
  tokensOf: (nodes: readonly InlineNode[]) => readonly Token[],
  author: string | undefined,
): Set<InlineNode> {
  const byOrigin = (paragraphs: readonly ParagraphBlock[]) => {
    const groups = new Map<string, { at: number; node: RevisionNode }[]>()
    for (const addition of readPendingChanges(paragraphs).additions) {
      if (!('node' in addition)) continue
      const { author: by, date } = addition.node
      const origin = JSON.stringify([by, (author === undefined || by !== author) && date])
      groups.set(origin, [...(groups.get(origin) ?? []), addition])
    }
    return groups
  }
  const theirs = byOrigin(originals)
  const found = new Set<InlineNode>()
  for (const [origin, ours] of byOrigin(reviseds)) {
    const same = theirs.get(origin) ?? []
    const [before, after] = [same, ours].map((all) => tokensOf(all.map(({ node }) => node)))
    const isInPlace = same.some(({ at }) => ours.some((one) => one.at === at))
    if (same.length === 0 || (!isInPlace && similarity(before!, after!) < ALIKE)) continue
    for (const { node } of [...same, ...ours]) found.add(node)
  }
  return found
}

/**
 * Copies of one document tell no longer what both began with when one person has accepted changes meanwhile that are
 * pending in the other copy. Those are taken for accepted that bring both texts closer together.
 */
export function settleParagraphs(
  copies: readonly ParagraphBlock[],
  reviseds: readonly ParagraphBlock[],
  tokensOf: (nodes: readonly InlineNode[]) => readonly Token[],
  known: KnownChanges = {},
): SettledParagraphs {
  const originals = known.common?.join(copies) ?? copies
  const [theirs, ours] = [originals, reviseds].map((all) => all.flatMap(({ children }) => children))
  const accepted = known.common
    ? new Set<InlineNode>(textChanges(ours!).filter((change) => known.common!.has(change)))
    : sharedInsertions(originals, reviseds, tokensOf, known.author)
  const changesOf = (nodes: readonly InlineNode[]) => textChanges(nodes).filter((change) => !accepted.has(change))
  const sides = [changesOf(theirs!), changesOf(ours!)]
  const changes = sides.flat()
  /** How much text the two don't share. Spaces mostly don't count: taking out a word leaves two of them. */
  const distance = (withSpaces = false) => {
    const texts = [theirs!, ours!].map((nodes) => {
      const content = contentBefore(settle(nodes, accepted, false))
      return ownedTokens(content, tokensOf(content)).filter(({ token }) => withSpaces || !token.isSpace)
    })
    const keysOf = (tokens: readonly OwnedToken[]) => tokens.map(({ token }) => token.key)
    const matches = matchSequences(keysOf(texts[0]!), keysOf(texts[1]!))
    let [shared, apart, unexplained] = [0, 0, 0]
    for (const [side, tokens] of texts.entries()) {
      const found = new Set(matches.map((match) => match[side]))
      /** At least zero for changes of which a quarter is there: a full stop or a small word in common tells nothing. */
      const shares = new Map<RevisionNode, number>()
      for (const [index, { token, of }] of tokens.entries()) {
        if (of) shares.set(of, (shares.get(of) ?? 0) + token.length * (found.has(index) ? 3 : -1))
      }
      for (const [index, { token, of }] of tokens.entries()) {
        if (found.has(index)) shared += token.length / 2
        else {
          apart += token.length
          // New text may have grown since it was accepted in the other copy.
          if (!of || shares.get(of)! < 0 || !sides[side]!.includes(of)) unexplained += token.length
        }
      }
    }
    // Where that tells nothing, less text apart is better, and then more in common.
    return apart === 0 ? 0 : unexplained + (apart - shared / 1e6) / 1e6
  }
  const toggle = (some: readonly InlineNode[]) => {
    for (const one of some) if (!accepted.delete(one)) accepted.add(one)
  }
  let least = changes.length > 0 ? distance() : 0
  /** Whether it brings the texts closer that changes count as accepted, or as pending after all. */
  const helps = (some: readonly InlineNode[]) => {
    toggle(some)
    const next = distance()
    const isCloser = next < least
    if (isCloser) least = next
    else toggle(some)
    return isCloser
  }
  if (least > 0) {
    // Mostly somebody has accepted all of them.
    for (const side of sides) if (side.length > 1 && least > 0) helps(side)
    const gains = changes.map((change) => {
      toggle([change])
      const left = distance()
      toggle([change])
      return { change, left }
    })
    // Text that is new in one copy and struck in the other one was accepted there before.
    const isDeletion = ({ change }: (typeof gains)[number]) => Number(change.changeType === 'delete')
    let open = gains.toSorted((a, b) => a.left - b.left || isDeletion(a) - isDeletion(b)).map(({ change }) => change)
    for (let count = -1; least > 0 && open.length !== count;) {
      count = open.length
      open = open.filter((change) => least === 0 || !helps([change]))
    }
    // Of words that took the place of others neither the new nor the old ones alone bring the texts closer.
    for (const pair of sides.flatMap(replacementsIn)) if (least > 0) helps(pair)
  }
  const blanks = changes.filter(({ children }) => tokensOf(children).every(({ isSpace }) => isSpace))
  let apart = blanks.length > 0 ? distance(true) : 0
  for (const blank of apart > 0 ? blanks : []) {
    toggle([blank])
    const next = distance(true)
    if (next < apart) apart = next
    else toggle([blank])
  }
  if (accepted.size === 0) return { originals, reviseds, reopen: (paragraph) => paragraph }
  const untouched = new Map<ParagraphBlock, ParagraphBlock>()
  return {
    originals: originals.map((one) => ({ ...one, children: settle(one.children, accepted, false) })),
    reviseds: reviseds.map((one) => {
      const settled = { ...one, children: settle(one.children, accepted, true) }
      untouched.set(settled, one)
      return settled
    }),
    reopen: (paragraph) => untouched.get(paragraph) ?? { ...paragraph, children: reopen(paragraph.children) },
  }
}

interface OwnedToken {
  readonly token: Token
  /** The change that it is new by, though that counts as accepted. */
  readonly of: RevisionNode | undefined
}

function ownedTokens(nodes: readonly InlineNode[], tokens: readonly Token[]): readonly OwnedToken[] {
  const rows = byPendingChange(nodes)
  let [row, start, end] = [0, 0, inlineLength(rows[0]?.nodes ?? [])]
  return tokens.map((token) => {
    while (start >= end && row < rows.length - 1) end += inlineLength(rows[++row]!.nodes)
    start += token.length
    return { token, of: rows[row]?.of }
  })
}

function settle(
  nodes: readonly InlineNode[],
  accepted: ReadonlySet<InlineNode>,
  /** Whether they are to be pending again later. */
  isForNow: boolean,
): readonly InlineNode[] {
  return nodes.flatMap((node): readonly InlineNode[] => {
    const children = childrenOf(node)
    if (!children) return [node]
    const inside = settle(children, accepted, isForNow)
    if (node.type !== 'revision' || !accepted.has(node)) return [{ ...node, children: inside } as InlineNode]
    if (node.changeType === 'insert') return inside.map((child): Piece => ({ [PENDING]: node, ...child }))
    // New text counts for nothing in what stood there before, and nobody cuts it.
    return isForNow ? [{ ...node, changeType: 'insert', [PENDING]: node } as Piece] : []
  })
}

interface Part {
  readonly node: InlineNode
  /** The insertion that it belongs to. */
  readonly of?: RevisionNode | undefined
}

function reopen(nodes: readonly InlineNode[]): readonly InlineNode[] {
  const used = new Map<string, number>()
  return inRows(nodes.flatMap(partsOf)).flatMap(({ of, nodes: row }): readonly InlineNode[] => {
    if (!of) return row
    const number = used.get(of.id) ?? 0
    used.set(of.id, number + 1)
    return [{ ...of, id: number === 0 ? of.id : `${of.id}-part-${number}`, children: row }]
  })
}

/** Neighbours that belong to one insertion, or to none. */
function inRows(parts: readonly Part[]) {
  const rows: { readonly of: RevisionNode | undefined; readonly nodes: InlineNode[] }[] = []
  for (const { of, node } of parts) {
    const last = rows.at(-1)
    if (last && last.of === of) last.nodes.push(node)
    else rows.push({ of, nodes: [node] })
  }
  return rows
}

function partsOf(piece: InlineNode): readonly Part[] {
  const { [PENDING]: of, ...rest } = piece as Piece
  const node = rest as InlineNode
  if (of?.changeType === 'delete') return [{ node: of }]
  const children = childrenOf(node)
  if (!children) return [{ node, of }]
  if (of || node.type !== 'revision') return [{ node: { ...node, children: reopen(children) } as InlineNode, of }]
  // What somebody else struck or formatted in new text is part of that.
  return inRows(children.flatMap(partsOf)).map(({ of: around, nodes }, index) => ({
    of: around,
    node: {
      ...node,
      id: index === 0 ? node.id : `${node.id}-part-${index}`,
      children: nodes,
      ...(node.previousChildren && {
        previousChildren: node.previousChildren.flatMap(partsOf).map((part) => part.node),
      }),
    },
  }))
}
