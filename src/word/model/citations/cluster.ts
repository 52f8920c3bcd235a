/*
 * Converts citation clusters to field instructions and back. Two notations are handled: a private
 * one carrying the whole cluster as URL-safe base64 JSON, and Word's CITATION code with its
 * switches. Both parsing routes end in normalizeCitationCluster, so callers get a cluster with
 * trimmed texts and at least one item, or undefined. changedCitationInstruction picks the notation
 * when a citation is rewritten, and citationOrder uses the parser to list cited sources across a
 * document.
 */
import { decodeBase64, encodeBase64 } from '@/ooxml'
import type { WordDocument } from '../records/document'
import { tokenizeFieldInstruction } from '../fields'
import { walkInlineNodes } from '../text/walk'

export interface CitationItem {
  readonly sourceId: string
  readonly prefix?: string
  readonly suffix?: string
  readonly locator?: string
  /** What the locator counts; pages when absent. */
  readonly label?: string
  readonly suppressAuthor?: boolean
  readonly suppressYear?: boolean
  readonly suppressTitle?: boolean
}

/** What one citation in the text names. */
export interface CitationCluster {
  readonly id: string
  readonly items: readonly CitationItem[]
}

type Fields = Readonly<Record<string, unknown>>
const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Says what is wrong with a cluster; nothing when it is sound. */
export function validateCitationCluster(value: unknown): string | undefined {
  if (!isRecord(value)) return 'A citation cluster must be an object with `items`.'
  if (!Array.isArray(value.items) || value.items.length === 0) {
    return 'A citation cluster must contain at least one item in `items`.'
  }
  // The index is zero-based but the message counts from one, so a bad first entry is reported as
  // item 1.
  const at = value.items.findIndex((item) => !isRecord(item) || typeof item.sourceId !== 'string' || !item.sourceId)
  return at < 0 ? undefined : `Citation cluster item ${at + 1} has no \`sourceId\`.`
}

const TEXTS = ['prefix', 'suffix', 'locator', 'label'] as const

/**
 * Builds fresh items from known keys only, so unknown properties are dropped. Blank texts vanish,
 * suppressAuthor is written as true or false, and the other two flags appear only when true.
 */
export function normalizeCitationCluster(value: unknown): CitationCluster | undefined {
  if (validateCitationCluster(value) !== undefined) return undefined
  const { id, items } = value as { readonly id?: unknown; readonly items: readonly Fields[] }
  const list = items.map((item): CitationItem => {
    const texts = TEXTS.flatMap((key) => {
      const text = typeof item[key] === 'string' ? item[key].trim() : ''
      return text ? [[key, text]] : []
    })
    return {
      sourceId: (item.sourceId as string).trim(),
      ...Object.fromEntries(texts),
      suppressAuthor: item.suppressAuthor === true,
      ...(item.suppressYear === true && { suppressYear: true }),
      ...(item.suppressTitle === true && { suppressTitle: true }),
    }
  })
  const named = typeof id === 'string' ? id.trim() : ''
  return { id: named || clusterId(list), items: list }
}

/**
 * Sources Lee21 and Cho give "citation:Lee21+Cho". The id depends on the sources alone, so two
 * citations of the same works in the same order share it.
 */
const clusterId = (items: readonly CitationItem[]) => `citation:${items.map((item) => item.sourceId).join('+')}`

/**
 * The trailing space belongs to the prefix. The parser trims the code first, so a prefix with no
 * token after it doesn't match.
 */
const CITATION = 'ADDIN PEMLO_CSL_CITATION '

/** The code of the field that holds a citation. */
export function citationInstruction(cluster: CitationCluster): string {
  // Encoding to UTF-8 first keeps names outside Latin-1 intact. The result has no +, / or padding:
  // the JSON {} would become e30. decodeCluster reverses each of these steps.
  const token = encodeBase64(new TextEncoder().encode(JSON.stringify(cluster)))
  return CITATION + token.replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '')
}

/**
 * 4-5 stays bare, while "see also" gets quotes. An inner straight quote would end the argument
 * early, so it is written as a curly one and comes back that way.
 */
const quoted = (text: string) => (/^[^\s"\\]+$/.test(text) ? text : `"${text.replaceAll('"', '”')}"`)

/** What Word's own citations can't say: other places than pages, and names and words that their code would break up. */
const isBeyondWord = ({ sourceId, locator, label = 'page', prefix = '', suffix = '' }: CitationItem) =>
  (locator !== undefined && label !== 'page') ||
  /[\s"'\\]/.test(sourceId) ||
  /\\/.test(prefix + suffix + (locator ?? ''))

/**
 * The code of a changed citation. One of Word's own stays one, so that Word goes on giving it the look of its style, as long
 * as Word can say what it says.
 */
export function changedCitationInstruction(instruction: string, cluster: CitationCluster): string {
  const tokens = tokenizeFieldInstruction(instruction)
  if (tokens[0]?.toUpperCase() !== 'CITATION' || cluster.items.some(isBeyondWord)) return citationInstruction(cluster)
  // Without \l, findIndex gives -1 and the index becomes 0, which is the word CITATION itself. The
  // digits test below then rejects it, so no language is written.
  const language = tokens[tokens.findIndex((token) => token.toLowerCase() === '\\l') + 1]
  // Switches apply to the source before them, so each must follow its own id, and \m must precede
  // every later source. The language is written once, after the first item.
  const items = cluster.items.map((item, index) =>
    [
      index > 0 && '\\m',
      item.sourceId,
      item.locator !== undefined && `\\p ${quoted(item.locator)}`,
      item.prefix !== undefined && `\\f ${quoted(item.prefix)}`,
      item.suffix !== undefined && `\\s ${quoted(item.suffix)}`,
      item.suppressAuthor && '\\n',
      item.suppressYear && '\\y',
      item.suppressTitle && '\\t',
      index === 0 && /^\d+$/.test(language ?? '') && `\\l ${language}`,
    ]
      .filter(Boolean)
      .join(' '),
  )
  return `CITATION ${items.join(' ')}`
}

/** What a citation field names, whether this editor or Word's own citations made it. */
export function parseCitationField(instruction: string | undefined): CitationCluster | undefined {
  const code = (instruction ?? '').trim()
  if (code.startsWith(CITATION)) {
    // Anything after the first whitespace behind the token is ignored.
    const token = code.slice(CITATION.length).trim().split(/\s/, 1)[0]!
    return token ? decodeCluster(token) : undefined
  }
  const [type, ...tokens] = tokenizeFieldInstruction(code)
  if (type?.toUpperCase() !== 'CITATION') return undefined
  const items: Record<string, unknown>[] = []
  // Switches with a value advance the index themselves, so the value isn't read as a source. A
  // switch before the first source still consumes its value but writes to a throwaway object.
  for (let at = 0; at < tokens.length; at++) {
    const token = tokens[at]!
    const item = items.at(-1)
    const name = token.toLowerCase()
    if (!token.startsWith('\\')) {
      // Only the first bare word opens an item; later sources need \m.
      if (!item) items.push({ sourceId: token })
    } else if (name === '\\m') items.push({ sourceId: tokens[++at] })
    else if (name === '\\l') at++
    else if (name === '\\p') Object.assign(item ?? {}, { locator: tokens[++at], label: 'page' })
    else if (name === '\\f') Object.assign(item ?? {}, { prefix: tokens[++at] })
    else if (name === '\\s') Object.assign(item ?? {}, { suffix: tokens[++at] })
    else if (name === '\\v') {
      // Items have no volume of their own, so it joins the suffix: "ff" followed by \v 2 becomes
      // "ff vol. 2". When rewritten, it goes out as \s.
      const suffix = [item?.suffix, `vol. ${tokens[++at] ?? ''}`].filter(Boolean).join(' ')
      Object.assign(item ?? {}, { suffix })
    } else if (name === '\\n') Object.assign(item ?? {}, { suppressAuthor: true })
    else if (name === '\\y') Object.assign(item ?? {}, { suppressYear: true })
    else if (name === '\\t') Object.assign(item ?? {}, { suppressTitle: true })
  }
  // Rejects a code without a source, and also one whose last \m has no name after it.
  return normalizeCitationCluster({ items })
}

function decodeCluster(token: string): CitationCluster | undefined {
  try {
    // Padding goes back up to a multiple of four: a token of 3 characters gets one "=".
    const bytes = decodeBase64(
      token
        .replaceAll('-', '+')
        .replaceAll('_', '/')
        .padEnd(Math.ceil(token.length / 4) * 4, '='),
    )
    // With fatal set, malformed UTF-8 throws and ends as undefined instead of yielding replacement
    // characters in ids.
    return normalizeCitationCluster(JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes)))
  } catch {
    return undefined
  }
}

/** The ids of the cited sources in the order of their first citation. */
export function citationOrder({ blocks }: Pick<WordDocument, 'blocks'>): string[] {
  // A set keeps the place of the first insertion, so citing a source again doesn't move it.
  const order = new Set<string>()
  walkInlineNodes(blocks, (node) => {
    if (node.type !== 'field') return
    for (const { sourceId } of parseCitationField(node.instruction)?.items ?? []) order.add(sourceId)
  })
  return [...order]
}
