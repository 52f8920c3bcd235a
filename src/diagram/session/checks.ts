/*
 * Two checks return findings about a drawing's pages: one on accessibility, the other on how
 * flowchart steps and connectors hang together. Both let walkVsdxPages set the order, stop on an
 * abort and report progress, and decide for each visited item whether a rule is broken. What they
 * find goes into a Findings of their own, which drops ignored findings and takes wording and
 * severity from RULES. Members of groups aren't visited, so nothing inside a group is reported.
 */
import type { VsdxConnector, VsdxElement, VsdxPage, VsdxShape } from '../model'

export type VsdxIssueRule =
  | 'missing-alt-text'
  | 'unlabeled-connector'
  | 'low-text-contrast'
  | 'missing-page-description'
  | 'unconnected-connector'
  | 'dangling-flow-step'
  | 'invalid-start-end-topology'

/** One finding. */
export interface VsdxIssue {
  /** The same for the same finding at every check. */
  readonly id: string
  readonly rule: VsdxIssueRule
  readonly category: 'accessibility' | 'diagram'
  readonly severity: 'error' | 'warning' | 'info'
  readonly message: string
  readonly pageId: number
  /**
   * Absent where the finding is about the page itself.
   */
  readonly elementId?: string
  readonly basis?: string
}

export interface VsdxCheckOptions {
  /**
   * Compared whole with the ids that Findings.add builds, such as "missing-alt-text:3:shape-7".
   */
  readonly ignoredIssueIds?: ReadonlySet<string>
  readonly ignoredRules?: ReadonlySet<string>
  readonly signal?: AbortSignal
  readonly onProgress?: (done: number, total: number) => void
}

type Visitor = (page: VsdxPage, element?: VsdxElement) => void

/** Visits each page and then its elements, without their members. */
export function walkVsdxPages(
  pages: readonly VsdxPage[],
  { signal, onProgress }: VsdxCheckOptions,
  visit: Visitor,
): void {
  // A page counts as a step besides its elements: two pages with 3 elements and none make 5 steps.
  const total = pages.reduce((sum, { elements }) => sum + elements.length + 1, 0)
  let done = 0
  const step = (page: VsdxPage, element?: VsdxElement) => {
    // Looked at before each step, so an abort throws and the findings so far are lost. The walk
    // never waits, so the signal has to be aborted beforehand or by code that runs within it, such
    // as onProgress.
    if (signal?.aborted) throw new DOMException('Analysis cancelled', 'AbortError')
    visit(page, element)
    onProgress?.(++done, total)
  }
  for (const page of pages) {
    step(page)
    for (const element of page.elements) step(page, element)
  }
}

/**
 * Keyed by the rule type, so a new rule doesn't compile until it has an entry here. The text on
 * dangling endpoints ends in a colon and a space because add appends the detail to it.
 */
const RULES: Readonly<Record<VsdxIssueRule, Pick<VsdxIssue, 'category' | 'severity' | 'message'>>> = {
  'missing-alt-text': { category: 'accessibility', severity: 'warning', message: 'Picture is missing alt text.' },
  'unlabeled-connector': {
    category: 'accessibility',
    severity: 'info',
    message: 'Connector has no accessible label.',
  },
  'low-text-contrast': { category: 'accessibility', severity: 'warning', message: 'Text contrast is below 4.5:1.' },
  'missing-page-description': {
    category: 'accessibility',
    severity: 'info',
    message: 'Page is missing a description.',
  },
  'unconnected-connector': {
    category: 'diagram',
    severity: 'error',
    message: 'Connector has a dangling endpoint: ',
  },
  'dangling-flow-step': { category: 'diagram', severity: 'warning', message: 'Flowchart step is not connected.' },
  'invalid-start-end-topology': {
    category: 'diagram',
    severity: 'warning',
    message: 'Start/End shape has both incoming and outgoing connectors.',
  },
}

const isBlank = (text: string | undefined) => !text?.trim()

class Findings {
  private readonly issues: VsdxIssue[] = []

  constructor(private readonly options: VsdxCheckOptions) {}

  add(
    rule: VsdxIssueRule,
    page: VsdxPage,
    element?: VsdxElement,
    more: { detail?: string; basis?: string } = {},
  ): void {
    // Made of rule, page and element only, without the detail. A connector ignored for its loose
    // start therefore stays ignored when its end comes loose too.
    const id = [rule, page.id, ...(element ? [element.id] : [])].join(':')
    if (this.options.ignoredRules?.has(rule) || this.options.ignoredIssueIds?.has(id)) return
    const { message, ...kind } = RULES[rule]
    this.issues.push({
      id,
      rule,
      ...kind,
      message: message + (more.detail ?? ''),
      pageId: page.id,
      ...(element && { elementId: element.id }),
      ...(more.basis && { basis: more.basis }),
    })
  }

  get list(): VsdxIssue[] {
    return this.issues
  }
}

/** What people who don't see the drawing, or see it badly, would miss. */
export function checkVsdxAccessibility(pages: readonly VsdxPage[], options: VsdxCheckOptions = {}): VsdxIssue[] {
  const findings = new Findings(options)
  walkVsdxPages(pages, options, (page, element) => {
    if (!element) {
      if (isBlank(page.description)) findings.add('missing-page-description', page)
    } else if (element.kind === 'image') {
      if (isBlank(element.altText)) findings.add('missing-alt-text', page, element)
    } else if (element.kind === 'connector') {
      // Edges of kind "line" need no label. What reaches the next branch is neither picture nor
      // connector, and a contrast of exactly 4.5 passes there.
      if (element.edgeKind !== 'line' && isBlank(element.text)) findings.add('unlabeled-connector', page, element)
    } else if (!isBlank(element.text) && contrastOf(element) < 4.5) findings.add('low-text-contrast', page, element)
  })
  return findings.list
}

/** What can't be right in a flowchart. */
export function validateVsdxDiagram(pages: readonly VsdxPage[], options: VsdxCheckOptions = {}): VsdxIssue[] {
  const findings = new Findings(options)
  // Filled when a page first needs it, so its connectors are read once and not again for each
  // element.
  const links = new Map<VsdxPage, Links>()
  const linksOf = (page: VsdxPage) => {
    let known = links.get(page)
    if (!known) links.set(page, (known = readLinks(page)))
    return known
  }
  walkVsdxPages(pages, options, (page, element) => {
    if (element?.kind === 'connector' && element.edgeKind !== 'line') {
      const { numbers } = linksOf(page)
      const ends = [
        ...(numbers.has(element.fromShapeId) ? [] : ['start']),
        ...(numbers.has(element.toShapeId) ? [] : ['end']),
      ]
      // With both ends loose the message ends in "start, end".
      if (ends.length) findings.add('unconnected-connector', page, element, { detail: ends.join(', ') })
    }
    if (element?.kind !== 'shape' || !isFlowStep(element)) return
    // Without connectors on the page, count is 0 and no step is called dangling: shapes that
    // merely stand there aren't a broken flow.
    const { incoming, outgoing, count } = linksOf(page)
    const [arrives, leaves] = [incoming.has(element.sourceShapeId), outgoing.has(element.sourceShapeId)]
    const basis = 'Explicit flowNode role or flowchart Shape Master semantics.'
    if (count && !arrives && !leaves) findings.add('dangling-flow-step', page, element, { basis })
    // Needs both directions, while the dangling rule needs neither, so one shape never gets both
    // findings.
    if (/terminator/i.test(element.shapeType) && arrives && leaves) {
      findings.add('invalid-start-end-topology', page, element)
    }
  })
  return findings.list
}

interface Links {
  readonly count: number
  /**
   * The sets admit undefined because a free end of a connector has no shape number; looking one up
   * then simply finds nothing.
   */
  readonly numbers: ReadonlySet<number | undefined>
  readonly incoming: ReadonlySet<number | undefined>
  readonly outgoing: ReadonlySet<number | undefined>
}

/**
 * Collects the shape numbers at which the page's connectors begin and end. Connectors of every
 * kind count here, plain lines too, so a step that only a line touches isn't dangling.
 */
function readLinks({ elements }: VsdxPage): Links {
  const connectors = elements.filter((element): element is VsdxConnector => element.kind === 'connector')
  return {
    count: connectors.length,
    numbers: new Set(elements.filter(({ kind }) => kind !== 'connector').map(({ sourceShapeId }) => sourceShapeId)),
    incoming: new Set(connectors.map(({ toShapeId }) => toShapeId)),
    outgoing: new Set(connectors.map(({ fromShapeId }) => fromShapeId)),
  }
}

/** Shapes that were given the role, and those of flowchart masters. */
export const isFlowStep = ({ semanticRole, shapeType }: VsdxShape): boolean =>
  semanticRole === 'flowNode' || /^flowChart/i.test(shapeType)

/** As the web's guidelines count it, from 1 to 21. Texts on patterns and without a fill stand on white. */
function contrastOf({ textFormat, fill = '#FFFFFF' }: VsdxShape): number {
  // Sorted so that the lighter of the two comes first, whichever is the text. A text colour that
  // can't be read counts as black, such a fill as white. On white, #767676 gives about 4.54 and
  // passes, #777777 about 4.48 and is reported.
  const [light, dark] = [luminance(textFormat?.color ?? '#1F1F1F', 0), luminance(fill, 1)].sort((a, b) => b - a)
  return (light! + 0.05) / (dark! + 0.05)
}

/**
 * Relative luminance from 0 for black to 1 for white. Reads colours of three or six hex digits and
 * rgb() or rgba(); for others, such as colour names, it returns the fallback.
 */
function luminance(color: string, otherwise: number): number {
  const digits = /^#([\da-f]{3}|[\da-f]{6})$/i.exec(color.trim())?.[1]
  // Doubles each digit of the short form: "0af" becomes "00aaff".
  const full = digits?.length === 3 ? digits.replace(/./g, '$&$&') : digits
  const channels = full
    ? [0, 2, 4].map((at) => parseInt(full.slice(at, at + 2), 16))
    : /^rgba?\(([^)]*)\)/i
        .exec(color)?.[1]
        ?.split(/[\s,/]+/)
        .slice(0, 3)
        .map(Number)
  // Percentages turn into NaN above and end here as well. An alpha value was already cut off with
  // the fourth part.
  if (!channels || channels.some(Number.isNaN)) return otherwise
  // Undoes the sRGB curve before weighting: a channel of 119 becomes about 0.184, not 0.467.
  const [r, g, b] = channels.map((one) =>
    one / 255 <= 0.03928 ? one / 255 / 12.92 : ((one / 255 + 0.055) / 1.055) ** 2.4,
  )
  return 0.2126 * r! + 0.7152 * g! + 0.0722 * b!
}
