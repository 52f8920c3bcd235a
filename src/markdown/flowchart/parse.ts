/**
 * Reads the text of a Mermaid flowchart into nodes, edges and groups. The text is cleaned, its
 * header checked and the rest cut into statements, which are read one by one from left to right
 * into a shared draft. Each reader of a part takes what it knows from the start of the remaining
 * text and passes on what follows, or the length it used. Statements that can't be read are listed
 * instead of failing the whole chart. Groups are resolved at the end, because an edge may name one
 * before it is declared.
 */
export type FlowchartDirection = 'TB' | 'BT' | 'LR' | 'RL'

export type FlowchartShape =
  | 'rect'
  | 'round'
  | 'stadium'
  | 'subroutine'
  | 'cylinder'
  | 'circle'
  | 'asymmetric'
  | 'diamond'
  | 'hexagon'
  | 'parallelogram'
  | 'trapezoid'

export type ArrowEnd = 'arrow' | 'circle' | 'cross'

export interface FlowchartNode {
  readonly id: string
  /**
   * The label split at its own line breaks; wrapping to a width is left to the layout.
   */
  readonly lines: readonly string[]
  readonly shape: FlowchartShape
  /** The subgraph in which it was first placed. */
  readonly group?: string
}

export interface FlowchartEdge {
  /**
   * Both ends may be the id of a group instead of a node.
   */
  readonly from: string
  readonly to: string
  readonly style: 'normal' | 'dotted' | 'thick'
  /**
   * Missing when the edge ends in a plain line.
   */
  readonly head?: ArrowEnd
  readonly tail?: ArrowEnd
  readonly label?: string
  /** It only keeps its ends one behind the other. */
  readonly isHidden?: boolean
}

export interface FlowchartGroup {
  readonly id: string
  readonly title: string
  /**
   * Ids in the order in which the chart first mentions them, not the order inside the subgraph.
   */
  readonly nodes: readonly string[]
}

export interface Flowchart {
  readonly direction: FlowchartDirection
  /** In the order in which they are first mentioned. */
  readonly nodes: readonly FlowchartNode[]
  readonly edges: readonly FlowchartEdge[]
  readonly groups: readonly FlowchartGroup[]
  /** Statements that aren't drawn: styling, and what couldn't be read. */
  readonly ignored: readonly string[]
}

const directions: Readonly<Record<string, FlowchartDirection>> = {
  TB: 'TB',
  TD: 'TB',
  BT: 'BT',
  LR: 'LR',
  RL: 'RL',
  '>': 'LR',
  '<': 'RL',
  V: 'TB',
  '^': 'BT',
}

/** Brackets around a label, longer ones first, and the shape that they stand for. */
const shapes: readonly (readonly [open: string, close: string, shape: FlowchartShape])[] = [
  ['(((', ')))', 'circle'],
  ['([', '])', 'stadium'],
  ['[[', ']]', 'subroutine'],
  ['[(', ')]', 'cylinder'],
  ['((', '))', 'circle'],
  ['{{', '}}', 'hexagon'],
  ['[/', '/]', 'parallelogram'],
  ['[\\', '\\]', 'parallelogram'],
  ['[/', '\\]', 'trapezoid'],
  ['[\\', '/]', 'trapezoid'],
  ['[', ']', 'rect'],
  ['(', ')', 'round'],
  ['{', '}', 'diamond'],
  ['>', ']', 'asymmetric'],
]

/** The same shapes by name, as in `A@{ shape: cyl, label: "Data" }`. Others are rectangles. */
const shapeNames: Readonly<Record<string, FlowchartShape>> = {
  rounded: 'round',
  event: 'round',
  stadium: 'stadium',
  terminal: 'stadium',
  pill: 'stadium',
  subproc: 'subroutine',
  subprocess: 'subroutine',
  subroutine: 'subroutine',
  cyl: 'cylinder',
  cylinder: 'cylinder',
  database: 'cylinder',
  db: 'cylinder',
  circle: 'circle',
  circ: 'circle',
  'dbl-circ': 'circle',
  'double-circle': 'circle',
  odd: 'asymmetric',
  diam: 'diamond',
  diamond: 'diamond',
  decision: 'diamond',
  question: 'diamond',
  hex: 'hexagon',
  hexagon: 'hexagon',
  prepare: 'hexagon',
  'lean-r': 'parallelogram',
  'lean-right': 'parallelogram',
  'lean-l': 'parallelogram',
  'lean-left': 'parallelogram',
  'trap-b': 'trapezoid',
  'trap-t': 'trapezoid',
  trapezoid: 'trapezoid',
}

const idCharacters = String.raw`[\w\u00C0-\uFFFF]`
/**
 * Dots and hyphens belong to an id when a letter, digit or the like follows. So `c-d` is one id,
 * while `A-->B` and `A--yes` stop after the A and leave the hyphens to the edge.
 */
const nodeId = new RegExp(`^${idCharacters}+(?:[.-](?=${idCharacters})(?!-)${idCharacters}*)*`, 'u')
/**
 * `e1@{ animate: true }` has neither a label nor a shape and counts as styling. With one of these,
 * the same notation describes a node and must get through to the parser.
 */
const stylingStatement =
  /^(?:(?:style|linkStyle|classDef|class|click|direction|accTitle|accDescr)\b|[\w-]+@\{(?!.*\b(?:label|shape)\s*:))/
/**
 * Splits `one [First part]` into the id `one` and the title `First part`.
 */
const groupHead = /^([\w.\u00C0-\uFFFF]+)\s*[[(](.*)[\])]$/u

interface Draft {
  /**
   * A map keeps a key at its first position even when its value is set again, and that gives nodes
   * the order of their first mention.
   */
  readonly nodes: Map<string, FlowchartNode>
  readonly edges: FlowchartEdge[]
}

/** Reads the flowchart notation of Mermaid; nothing when the text is no flowchart. */
export function parseFlowchart(source: string): Flowchart | undefined {
  // The order matters: directives may span lines, and so may quoted labels, so both are dealt with
  // before the text is split. Comments are cut off line by line afterwards.
  const [header, ...rest] = source
    .replaceAll(/%%\{[^]*?\}%%/g, '')
    // Labels between quotes may have lines of their own.
    .replaceAll(/[[({>/\\|]\s*"[^"]*"/g, (label) => label.replaceAll(/\s*[\r\n]\s*/g, '<br>'))
    .split(/\r\n|\r|\n/)
    .map((line) => line.split('%%', 1)[0]!.trim())
    .filter(Boolean)
  const match = /^(?:flowchart(?:-elk)?|graph)\b[ \t]*([^\s;]*)/i.exec(header ?? '')
  if (!match) return undefined
  const known = directions[match[1]!.toUpperCase()]
  // The header line may go on with statements: from `graph LR; A-->B` the part after `LR` is read
  // like any other line.
  const statements = [header!.slice(match[0].length), ...rest].flatMap(splitStatements)

  const draft: Draft = { nodes: new Map(), edges: [] }
  const groups: Omit<FlowchartGroup, 'nodes'>[] = []
  // The subgraphs around the current statement, innermost last. A surplus `end` finds it empty and
  // changes nothing.
  const open: typeof groups = []
  const ignored: string[] = []
  for (const statement of statements) {
    // Subgraphs and `end` are looked for first, since `end` alone would also read as the id of a
    // node.
    if (/^subgraph\s/.test(statement)) {
      const text = statement.slice('subgraph'.length).trim()
      const named = groupHead.exec(text)
      // Without brackets the whole text serves as both id and title.
      const group = { id: named?.[1] ?? text, title: readLabel(named?.[2] ?? text).join(' ') }
      groups.push(group)
      open.push(group)
    } else if (/^end$/i.test(statement)) open.pop()
    else if (stylingStatement.test(statement) || !parseFlowchartStatement(statement, draft, open.at(-1)?.id)) {
      ignored.push(statement)
    }
  }

  // An edge such as `one --> C` puts the group `one` into the draft as if it were a node. It can
  // be told apart only now, when all groups are known.
  const groupIds = new Set(groups.map(({ id }) => id))
  const nodes = [...draft.nodes.values()].filter(({ id }) => !groupIds.has(id))
  if (!nodes.length) return undefined
  const nodeIds = new Set(nodes.map(({ id }) => id))
  return {
    direction: known ?? 'TB',
    nodes,
    edges: draft.edges.filter(({ from }) => nodeIds.has(from) || groupIds.has(from)),
    groups: groups
      .map((group) => ({ ...group, nodes: nodes.filter((node) => node.group === group.id).map(({ id }) => id) }))
      .filter((group) => group.nodes.length > 0),
    ignored,
  }
}

/** At semicolons outside quotes and brackets. */
function splitStatements(line: string): string[] {
  // Quoted text and entities such as `#quot;` are matched as a whole, so their semicolons don't
  // split: `A["a;b"]; B` gives two statements.
  return (line.match(/(?:"[^"]*"|#\w+;|[^;])+/g) ?? []).map((statement) => statement.trim()).filter(Boolean)
}

interface Edge extends Omit<FlowchartEdge, 'from' | 'to'> {
  /**
   * How many characters of the statement the edge took up, not how long it is drawn.
   */
  readonly length: number
}

/** Reads a chain of nodes and edges; whether all of it could be read. */
export function parseFlowchartStatement(statement: string, draft: Draft, group: string | undefined): boolean {
  let rest = statement
  let previous: string[] = []
  let pending: Edge | undefined
  while (true) {
    const step: string[] = []
    let together: RegExpExecArray | null = null
    do {
      // Cuts off the `&` that brought the loop back here; in the first round there is none.
      rest = rest.slice(together?.[0].length ?? 0)
      const id = nodeId.exec(rest)?.[0]
      // Also reached when a statement ends in an edge, as `A -->` does.
      if (!id) return false
      rest = readNode(id, rest.slice(id.length), draft, group)
      step.push(id)
      together = /^\s*&\s*/.exec(rest)
    } while (together)
    if (pending) {
      const { length: _, ...edge } = pending
      // Each node before the edge is joined to each one after it: `A & B --> C & D` makes four
      // edges.
      for (const from of previous) draft.edges.push(...step.map((to) => ({ from, to, ...edge })))
    }
    previous = step
    if (!rest.trim()) return true
    // Edges may have names, which only styles ask for.
    rest = rest.replace(/^\s+[\w-]+@(?=[-=.~<xo])/, ' ')
    pending = readEdge(rest)
    if (!pending) return false
    rest = rest.slice(pending.length)
  }
}

/** Takes a node with the label that may follow its id; answers what comes after. */
function readNode(id: string, rest: string, { nodes }: Draft, group: string | undefined): string {
  const known = nodes.get(id)
  const label = readShape(rest)
  // A later label or shape replaces the earlier one, and a mention without them changes nothing.
  // With the group it is the other way round: the first one stays, but a node first named outside
  // may still get one.
  nodes.set(id, {
    id,
    lines: label?.lines ?? known?.lines ?? [id],
    shape: label?.shape ?? known?.shape ?? 'rect',
    ...((known?.group ?? group) !== undefined && { group: known?.group ?? group }),
  })
  return rest.slice(label?.length ?? 0).replace(/^:::[\w-]+/, '')
}

function readShape(text: string) {
  const details = /^@\{((?:"[^"]*"|[^"}])*)\}/.exec(text)
  if (details) {
    // A value in quotes may contain commas; any other ends at the next comma.
    const valueOf = (name: string) => new RegExp(`\\b${name}\\s*:\\s*("[^"]*"|[^,]*)`).exec(details[1]!)?.[1]?.trim()
    const [label, shape] = [valueOf('label'), valueOf('shape')]
    const lines = label === undefined ? undefined : readLabel(label)
    // An unknown name becomes a rectangle, but a missing one stays undefined, so that `readNode`
    // can keep the shape it knows.
    return { shape: shape ? (shapeNames[shape] ?? 'rect') : undefined, lines, length: details[0].length }
  }
  const quoted = /^([[({>/\\]+)"([^"]*)"/.exec(text)
  for (const [open, close, shape] of shapes) {
    if (!text.startsWith(open)) continue
    // After a quoted label the closing bracket is looked for behind the quotes, so brackets inside
    // them don't end it.
    const from = quoted && quoted[1] === open ? quoted[0].length : open.length
    const end = text.indexOf(close, from)
    // If the closing bracket is missing, the next entry gets its turn: `[/x\]` fails as a
    // parallelogram and is then found as a trapezoid.
    if (end >= 0) return { shape, lines: readLabel(text.slice(open.length, end)), length: end + close.length }
  }
  return undefined
}

const entities: Readonly<Record<string, string>> = { quot: '"', amp: '&', lt: '<', gt: '>', nbsp: ' ' }

/**
 * Underscores within words are left alone, so `a_b_c` stays as it is.
 */
const emphasis = /(\*\*?|(?<!\w)__?)(?=\S)([^]*?\S)\1(?!\w)/g

function readLabel(text: string): string[] {
  // Takes off the same run of quotes from both ends. Backticks inside double quotes survive this,
  // as the two ends mirror each other instead of being equal, and so the next step can recognise
  // them.
  const words = text.trim().replace(/^(["'`]+)([^]*)\1$/, '$2')
  // Between backticks, words may be marked as in Markdown.
  const [, marked] = /^`([^]*)`$/.exec(words) ?? []
  // The second pass takes off marks within marks: `**a _b_**` becomes `a _b_`, then `a b`. Code
  // numbers are capped at the highest code point, since `fromCodePoint` throws above it, and
  // unknown entities stay as written.
  return (marked?.replaceAll(emphasis, '$2').replaceAll(emphasis, '$2') ?? words)
    .replaceAll(/#(\d+);/g, (_, code: string) => String.fromCodePoint(Math.min(Number(code), 0x10ffff)))
    .replaceAll(/[#&](\w+);/g, (entity, name: string) => entities[name] ?? entity)
    .split(/<br\s*\/?>|\\n|\n/i)
    .map((line) => line.trim())
}

const ends: Readonly<Record<string, ArrowEnd>> = { '>': 'arrow', '<': 'arrow', o: 'circle', x: 'cross' }
/**
 * Matches tail, line, head and a label between bars. `o` and `x` are also letters, so they count
 * as a tail just before a line, and as a head before a space, a bar, a quote, a word character or
 * the end.
 */
const plainEdge = /^\s*([<xo](?=[-=.~]))?(-{2,}|={2,}|-\.+-|~{3,})([>xo](?=[\s|\w"]|$)|>)?\s*(?:\|([^|]*)\|)?\s*/
const labelledEdge =
  /^\s*([<xo](?=[-=]))?(--|==|-\.)(?:\s+|(?=[^\s=.>|-]))([^]*?)\s*(-{2,}|={2,}|\.+-)([>xo](?=[\s|\w"]|$)|>)?\s*/

function readEdge(text: string): Edge | undefined {
  const labelled = labelledEdge.exec(text)
  const plain = plainEdge.exec(text)
  // `A -- text --> B` begins like an edge without a text.
  const isLabelled = labelled && (!plain || (plain[2]!.length === 2 && !plain[3] && plain[4] === undefined))
  const match = isLabelled ? labelled : plain
  if (!match) return undefined
  const [whole, tail, body] = match
  const [head, text_] = isLabelled ? [match[5], match[3]] : [match[3], match[4]]
  // The label of an edge is one line, so its breaks become spaces.
  const label = text_ === undefined ? '' : readLabel(text_).join(' ')
  return {
    length: whole.length,
    style: body!.includes('.') ? 'dotted' : body!.startsWith('=') ? 'thick' : 'normal',
    ...(body!.startsWith('~') && { isHidden: true }),
    ...(head && { head: ends[head] }),
    ...(tail && { tail: ends[tail] }),
    ...(label && { label }),
  }
}
