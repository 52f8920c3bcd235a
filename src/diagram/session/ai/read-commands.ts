/*
 * Builds the commands by which a caller reads a drawing: lists, single elements, searches, checks,
 * layout proposals and pictures. Most of them look up the page named in the call, turn its
 * elements into plain answers with helpers from the summaries module and, for long lists, pass
 * them through one paging helper that tells where to go on. Pictures take a longer way: an area is
 * cut to the page, drawn to a blob, stored through the resources of the call and delivered in the
 * way the caller asked. The code keeps no state of its own between calls.
 */
import {
  type AiCommand,
  type AiCommandInput,
  type AiContentTransferStore,
  aiFindCommandSchema,
  type AiHostCommand,
  type AiReadCall,
  aiReadCommand,
  type AiResourceOptions,
  type AiSchema,
  type AiTransferAdapter,
  deliverAiOutputResource,
  editorFindExpression,
  editorFindLimit,
  editorFindOffset,
  type EditorFindOptions,
  editorFindSnippet,
} from '@/core/ai'
import { sharedAssets } from '@/core/collaboration'
import { parseDataUrl } from '@/ooxml'
import { type VsdxAction, type VsdxElement, type VsdxPage, withMembers } from '../../model'
import {
  exportVsdxPageImage,
  type PageRectangle,
  resolveVsdxPageImageExportPage,
  vsdxPageImageExportSize,
} from '../../render'
import { BUILT_IN_STENCILS } from '../../stencils'
import { inFlowOrder } from '../flow-layout'
import { laidOutIds } from '../laid-out'
import { proposeVsdxLayout } from '../layout'
import type { VsdxKernelEditorSession } from '../session'
import { elementOf, pageOf, vsdxAiError } from './error'
import { ref } from './schemas'
import {
  diagnosticsOf,
  elementStyle,
  elementSummary,
  gluedElements,
  type Inclusion,
  intersectionOf,
  kindOf,
  pageSummary,
  roundedBox,
  textLayout,
  textOf,
  unionOf,
  visualBounds,
} from './summaries'
import type { StencilOffer } from './write-batch'

/** What the user has selected. */
export interface VsdxAiSelection {
  readonly tab?: string
  readonly pageId?: number
  readonly elementIds?: readonly string[]
  /**
   * Passed on as given, without a check against the page. When it is left out, the first selected
   * element in page order takes its place.
   */
  readonly primaryElementId?: string
  readonly groupEdit?: boolean
  readonly zoom?: number
  readonly viewport?: unknown
}

/**
 * Lengths are in pixels but letters in points, so the two need converting: 12 pt are 12/72 of an
 * inch, which is 16 px at 96 to the inch. The literal values stay in the type, which VsdxAiContext
 * takes over.
 */
export const COORDINATES = {
  unit: 'px',
  pixelsPerInch: 96,
  origin: 'top-left',
  xAxis: 'right',
  yAxis: 'down',
  rotation: 'degrees clockwise about the center of the element',
  fontSize: 'points',
} as const

/** What `context.get` answers. */
export interface VsdxAiContext {
  readonly version: number
  readonly format: 'vsdx'
  readonly editorKind: 'vsdx'
  readonly access: 'read' | 'readWrite'
  readonly revision: number
  readonly contentRevision: number
  readonly stateId: number
  readonly pageCount: number
  readonly elementCount: number
  readonly coordinates: typeof COORDINATES
  readonly limits: Readonly<Record<string, number>>
}

export interface VsdxAiOptions {
  readonly access?: 'read' | 'readWrite' | (() => 'read' | 'readWrite')
  /** Whose shapes can be inserted by their ids; the built-in ones unless given. */
  readonly stencils?: readonly StencilOffer[]
  /** Who writes when the host names nobody in the call. */
  readonly actor?: { readonly id: string; readonly name?: string }
  /**
   * Asked anew for each selection.get; undefined gives the same answer as an empty selection.
   */
  readonly selection?: () => VsdxAiSelection | undefined
  /** Brings elements into view. */
  readonly reveal?: (request: object, context: VsdxAiContext) => unknown
  /**
   * The answer may be a promise, so it has to be awaited: an unawaited promise would count as
   * true.
   */
  readonly permission?: (command: AiCommandInput, context: VsdxAiContext) => boolean | Promise<boolean>
  /** Puts into the drawing what a person has typed so far: changes are planned from what it holds. */
  readonly takeInTyping?: () => void
  /** Fails when the actions would take away what a person is typing. */
  readonly assertTypingStays?: (actions: readonly VsdxAction[]) => void
  /** Undoing takes back first what somebody is typing meanwhile. */
  readonly isPersonTyping?: () => boolean
  readonly now?: () => string
  readonly hostCommands?: readonly AiHostCommand<VsdxAiContext>[]
  /** `resolveResource` in it gives what stands behind the host's paths. */
  readonly resourceOptions?: AiResourceOptions
  /**
   * Store and adapter come as a pair; the type admits neither without the other.
   */
  readonly transfer?: {
    readonly store: AiContentTransferStore
    readonly adapter: AiTransferAdapter<AiCommandInput>
  }
}

type Call = AiReadCall<VsdxAiContext>
/**
 * Values stay unknown because the schema of a command, and not this type, says what they are. The
 * casts in the run functions hold only for input that has been checked against that schema.
 */
type Command = Readonly<Record<string, unknown>>

/** Items of one answer, unless the caller says how many, and at most. */
export const PAGE_SIZE = 100
export const MOST_PAGE_SIZE = 200
/**
 * A limit of 0 is refused, since nextFrom would then equal from and a caller who follows it would
 * never get on.
 */
const paging: Readonly<Record<string, AiSchema>> = {
  from: { type: 'integer', minimum: 0 },
  limit: { type: 'integer', minimum: 1, maximum: MOST_PAGE_SIZE },
}
const pageId: AiSchema = { type: 'integer', minimum: 0 }
/**
 * Each command names the details it can give: computedLayout passes in page.tree.get but fails the
 * schema of elements.get. Names may come in any order, but not twice.
 */
const inclusions = (...names: readonly Inclusion[]): AiSchema => ({
  type: 'array',
  items: { enum: names },
  uniqueItems: true,
})
const elementDetails = inclusions('text', 'style', 'shapeData', 'hyperlink')
/**
 * Shared by both render commands. At scale 2, an area of 300 by 200 asks for a picture of 600 by
 * 400. What applies when a field is left out is set in renderClip: png, 1 and handle.
 */
const rendering: Readonly<Record<string, AiSchema>> = {
  format: { enum: ['png', 'svg'] },
  scale: { type: 'number', minimum: 0.05, maximum: 8 },
  delivery: { enum: ['handle', 'hostPath', 'clipboard'] },
}
/**
 * All four fields are needed, so a clip can't be half given. A width or height of 0 passes the
 * schema; whether anything is left to draw is settled in renderPage.
 */
const clip: AiSchema = {
  type: 'object',
  additionalProperties: false,
  required: ['x', 'y', 'width', 'height'],
  properties: { x: ref('coordinate'), y: ref('coordinate'), width: ref('size'), height: ref('size') },
}

/**
 * A Set made from undefined is empty, so a command without include asks for no details.
 */
const included = ({ include }: Command) => new Set(include as readonly Inclusion[] | undefined)

/** One page of a list, and where to go on. */
function paged<T>(name: string, items: readonly T[], { from = 0, limit = PAGE_SIZE }: Command) {
  const [start, count] = [from as number, limit as number]
  const next = start + count
  // With 250 items, from 100 and limit 100, this gives items 100 to 199, total 250 and nextFrom
  // 200. From 200 the next start would be 300, so truncated and nextFrom are left out, which is
  // how callers see the end. A start past the end gives an empty list with the same total.
  return {
    [name]: items.slice(start, next),
    total: items.length,
    ...(next < items.length && { truncated: true, nextFrom: next }),
  }
}

/** What callers can ask about a drawing. */
export function vsdxReadCommands(session: VsdxKernelEditorSession, options: VsdxAiOptions): AiCommand<VsdxAiContext>[] {
  // Pages are looked up when a command runs and not when the table is built, so a command sees
  // edits made before it. The command index goes along for the error.
  const page = ({ pageId: id }: Command, { commandIndex }: Call) => pageOf(session.peekPages(), id, commandIndex)
  const read = aiReadCommand<VsdxAiContext>
  return [
    read('drawing.manifest.get', {
      title: 'Get coordinate system',
      description: 'Read how places and sizes are measured.',
      run: () => COORDINATES,
    }),
    read('pages.get', {
      title: 'List pages',
      description: 'List all pages in their order.',
      optional: paging,
      run: (command) => paged('pages', session.peekPages().map(pageSummary), command),
    }),
    read('page.get', {
      title: 'Get page',
      description: 'Read one page’s settings.',
      required: { pageId },
      run: (command, call) => pageSummary(page(command, call)),
    }),
    read('elements.get', {
      title: 'List elements',
      description: 'List the elements of a page, lowest first.',
      required: { pageId },
      optional: { elementIds: ref('elementIds'), include: elementDetails, ...paging },
      run(command, call) {
        const target = page(command, call)
        const ids = command.elementIds as readonly string[] | undefined
        // Named elements come in the order of the ids and may be members of groups. Without ids,
        // only what lies directly on the page is listed.
        const elements = ids
          ? ids.map((id) => elementOf(withMembers(target.elements), target.id, id, call.commandIndex, 'elementIds'))
          : target.elements
        const details = included(command)
        // The whole list is summarized first and cut by paged afterwards, so from and limit count
        // within the named ids when there are some.
        const list = elements.map((element) => elementSummary(target, element, details))
        return { pageId: target.id, ...paged('elements', list, command) }
      },
    }),
    read('element.get', {
      title: 'Get element',
      description: 'Read one element.',
      required: { pageId, elementId: ref('elementId') },
      optional: { include: elementDetails },
      run(command, call) {
        const target = page(command, call)
        // The search takes in members of groups, whose ids page.tree.get gives.
        const element = elementOf(withMembers(target.elements), target.id, command.elementId, call.commandIndex)
        return elementSummary(target, element, included(command))
      },
    }),
    findCommand(session),
    read('page.tree.get', {
      title: 'Get page tree',
      description: 'Read all elements of a page with the members of groups.',
      required: { pageId },
      optional: {
        include: inclusions('text', 'style', 'shapeData', 'hyperlink', 'connections', 'assets', 'computedLayout'),
      },
      async run(command, call) {
        const target = page(command, call)
        const details = included(command)
        // The empty path marks elements that lie directly on the page. Nodes are promises because
        // pictures are read asynchronously; Promise.all keeps them in page order.
        const nodes = target.elements.map((element) => treeNode(target, element, [], details, call))
        return { pageId: target.id, nodes: await Promise.all(nodes) }
      },
    }),
    read('connections.get', {
      title: 'List connections',
      description: 'List which shapes the connectors of a page join, in groups too.',
      required: { pageId },
      optional: paging,
      run(command, call) {
        const target = page(command, call)
        const list = withMembers(target.elements).flatMap((element) => {
          // Plain lines have the connector kind too, so they can only be told apart by edgeKind.
          if (element.kind !== 'connector' || element.edgeKind === 'line') return []
          const { from, to } = gluedElements(target, element)
          // A connector glued at its start alone gives fromElementId and dangling, and no
          // toElementId. The text is cut after 80 characters.
          return [
            {
              elementId: element.id,
              connectorType: element.connectorType,
              ...(from && { fromElementId: from.id }),
              ...(to && { toElementId: to.id }),
              ...((!from || !to) && { dangling: true }),
              ...(element.text && { text: element.text.slice(0, 80) }),
            },
          ]
        })
        return { pageId: target.id, ...paged('connections', list, command) }
      },
    }),
    read('comments.get', {
      title: 'List comments',
      description: 'List the comments on a page and on its elements.',
      required: { pageId },
      run(command, call) {
        const target = page(command, call)
        // Comments of the page come first. Those of elements follow with an elementId added, by
        // which callers see where they belong.
        const comments = [
          ...(target.comments ?? []),
          ...target.elements.flatMap(({ id, comments: own = [] }) => own.map((one) => ({ ...one, elementId: id }))),
        ]
        return { pageId: target.id, comments }
      },
    }),
    read('diagnostics.get', {
      title: 'Check page',
      description: 'Find elements outside the page and texts that don’t fit.',
      required: { pageId },
      run: (command, call) => ({ diagnostics: diagnosticsOf(page(command, call)) }),
    }),
    read('layout.propose', {
      title: 'Propose layout',
      description: 'Show where shapes would go without moving them. layout.apply moves them.',
      required: { pageId, kind: { enum: ['flowchart', 'hierarchy', 'radial', 'ring'] } },
      optional: { elementIds: ref('elementIds') },
      run(command, call) {
        const target = page(command, call)
        // laidOutIds chooses what to arrange only when the caller names nothing; given ids are
        // handed on as they are.
        const ids = (command.elementIds as readonly string[] | undefined) ?? laidOutIds(target)
        const { elements, ...proposal } = proposeVsdxLayout(target, command.kind as string, ids)
        // Connectors are dropped here, so the answer gives boxes only for the other elements. What
        // else the proposal holds is passed on beside the list.
        const places = inFlowOrder(target, { ...proposal, elements }).filter(({ kind }) => kind !== 'connector')
        return { ...proposal, elements: places.map((element) => ({ elementId: element.id, ...roundedBox(element) })) }
      },
    }),
    read('stencils.get', {
      title: 'List master shapes',
      description: 'List the stencils whose shapes shape.insert accepts.',
      // Stencils of the host replace the built-in ones and are not added to them. An empty list
      // counts as given and so offers no shapes.
      run: () => ({
        stencils: (options.stencils ?? BUILT_IN_STENCILS).map(({ shapes, ...stencil }) => ({
          ...stencil,
          // Outlines would fill the answer.
          shapes: shapes.map(({ id, label, shapeType, width, height }) => ({ id, label, shapeType, width, height })),
        })),
      }),
    }),
    read('selection.get', {
      group: 'view',
      title: 'Get selection',
      description: 'Read what the user has selected.',
      run: () => selectionOf(session, options),
    }),
    read('view.reveal', {
      group: 'view',
      title: 'Show elements',
      description: 'Bring a page or elements of it into the user’s view.',
      required: { pageId },
      optional: { elementIds: ref('elementIds'), highlight: { type: 'boolean' } },
      unavailable: () => (options.reveal ? undefined : 'view.reveal is not available in this session.'),
      run(command, call) {
        const target = page(command, call)
        const elementIds = (command.elementIds ?? []) as readonly string[]
        // Only elements directly on the page are accepted; the id of a group member counts as
        // missing. All missing ids are gathered first, so that one error names them all.
        const missing = elementIds.filter((id) => !target.elements.some((element) => element.id === id))
        if (missing.length) {
          const message = `VSDX view target elements are not on page ${target.id}: ${missing.join(', ')}`
          const { commandIndex } = call
          throw vsdxAiError('InvalidArgument', message, { commandIndex, path: `commands[${commandIndex}].elementIds` })
        }
        const request = {
          type: 'view.reveal',
          pageId: target.id,
          elementIds,
          ...(command.highlight === true && { highlight: true }),
        }
        // The assertion rests on `unavailable` above, which gives a message whenever the host has
        // no reveal. The host's result goes back unchanged, be it a value or a promise.
        return options.reveal!(request, call.context)
      },
    }),
    read('page.render', {
      group: 'render',
      title: 'Render page',
      description: 'Make a picture of a page, or of a part of it.',
      required: { pageId },
      optional: { ...rendering, clip },
      run: (command, call) => renderPage(session, page(command, call), command, call),
    }),
    read('elements.render', {
      group: 'render',
      title: 'Render elements',
      description: 'Make a picture of some elements.',
      required: { pageId, elementIds: ref('elementIds') },
      optional: {
        ...rendering,
        padding: { type: 'number', minimum: 0, maximum: 10_000 },
        includeContext: { type: 'boolean' },
      },
      run: (command, call) => renderElements(session, page(command, call), command, call),
    }),
    read('image.export', {
      group: 'render',
      title: 'Export picture',
      description: 'Get the file of a picture that is embedded in the drawing.',
      required: { pageId, elementId: ref('elementId') },
      optional: { delivery: rendering.delivery! },
      run(command, call) {
        const target = page(command, call)
        // Looks only at what lies directly on the page. Pictures inside groups are reached through
        // page.tree.get with assets included.
        const element = elementOf(target.elements, target.id, command.elementId, call.commandIndex)
        return exportPicture(element, (command.delivery ?? 'handle') as string, call)
      },
    }),
  ]
}

/**
 * The schema comes whole from aiFindCommandSchema, with pageId as its only scope, so this command
 * is put together by hand and not through aiReadCommand.
 */
function findCommand(session: VsdxKernelEditorSession): AiCommand<VsdxAiContext> {
  const schema = aiFindCommandSchema(
    { matchCase: true, wholeWord: true, useRegExp: true, scopes: ['pageId'] },
    { type: 'elements.find', scopeSchemas: { pageId } },
  )
  return {
    type: 'elements.find',
    title: 'Find elements',
    description: 'Find text in elements, their names and their data. In a group, memberId is the member that says it.',
    group: 'read',
    effect: 'read',
    requiresRevision: false,
    batchable: true,
    paged: true,
    schema,
    run(command, { commandIndex }) {
      // What remains in flags goes to editorFindExpression as the search options. A field added to
      // the schema for another purpose has to be taken out here as well.
      const { query, pageId: id, preview, from, limit, ...flags } = command as unknown as Command
      // Compared with undefined because 0 is a valid page ID.
      const pages = id === undefined ? session.peekPages() : [pageOf(session.peekPages(), id, commandIndex)]
      const expression = editorFindExpression(query as string, flags as EditorFindOptions)
      const matches = pages.flatMap((page) =>
        page.elements.flatMap((element) => {
          // An element counts once, by its first text that matches, however often the query occurs
          // in it or its members. The total therefore counts elements and not occurrences.
          const found = textIn(element, expression)
          if (!found) return []
          const { text, speaker } = found
          // A global or sticky expression makes exec start at lastIndex, which may be left over
          // from the element before. From 0 it finds what search found in textIn, so the assertion
          // holds.
          expression.lastIndex = 0
          const match = expression.exec(text)!
          // For "invoice" in "Pay invoice" the index is 4 and the length 7, so the span runs from
          // 4 to 11, the end not included.
          const [start, end] = [match.index, match.index + match[0].length]
          const snippet = preview ? editorFindSnippet(text, start, end) : undefined
          // Spreading false adds nothing, so memberId appears only when a member says the text.
          const member = speaker !== element && { memberId: speaker.id }
          return [{ ...elementSummary(page, element, new Set()), pageId: page.id, ...member, ...snippet }]
        }),
      )
      const [start, count] = [editorFindOffset(from), editorFindLimit(limit)]
      return paged('matches', matches, { from: start, limit: count })
    },
  }
}

/** The first text of an element that matches, and which of its members says it, if not the element itself. */
function textIn(element: VsdxElement, expression: RegExp): { text: string; speaker: VsdxElement } | undefined {
  for (const speaker of withMembers([element])) {
    const data = speaker.kind === 'shape' ? Object.values(speaker.shapeData ?? {}) : []
    // The order decides which text is reported: what the element says, then its name, its altText
    // and the values of its data. Values are made strings, so a number in the data can be found by
    // its digits.
    const texts = [textOf(speaker), speaker.name, speaker.altText, ...data.map(({ value }) => String(value))]
    // Unlike test, search starts at the beginning whatever lastIndex holds, so one expression can
    // go through many texts without skipping a match.
    const text = texts.find((one) => one && one.search(expression) >= 0)
    if (text) return { text, speaker }
  }
  return undefined
}

/**
 * Calls itself for the members of a group and hands down the path with its own id added. Member c
 * in group b in group a gets groupPath a, b and parentId b; an element directly on the page gets
 * an empty path and null.
 */
async function treeNode(
  page: VsdxPage,
  element: VsdxElement,
  groupPath: readonly string[],
  include: ReadonlySet<Inclusion>,
  call: Call,
): Promise<object> {
  const bounds = visualBounds(element)
  const warnings: string[] = []
  // An element that lies partly on the page still intersects it and gets no warning.
  if (!intersectionOf(bounds, { x: 0, y: 0, width: page.width, height: page.height })) {
    warnings.push('element-outside-page')
  }
  // The text is laid out only on request. Without computedLayout, textBounds is null and the
  // warnings about text can't appear.
  const layout = include.has('computedLayout') ? textLayout(element) : undefined
  if (layout?.isClipped) warnings.push('text-clipped', 'text-overflow', 'text-box-too-small')
  let assets: object[] = []
  if (include.has('assets') && element.kind === 'image' && element.src) {
    // A picture that can't be exported costs only its own asset: the error's code becomes a
    // warning, and the rest of the tree is still answered.
    try {
      assets = [(await exportPicture(element, 'handle', call)).resource]
    } catch (error) {
      warnings.push(String((error as { code?: unknown }).code ?? 'asset-unavailable'))
    }
  }
  const members = element.kind === 'shape' ? (element.children ?? []) : []
  const path = [...groupPath, element.id]
  const glued = element.kind === 'connector' ? gluedElements(page, element) : undefined
  const { id, clientId = null, name = null, rotation = 0, zIndex, locked = false, hidden = false } = element
  // A detail that was asked for but has no value is answered as null; one that wasn't asked for is
  // left out. Callers can thus tell nothing there from not read.
  const when = (name: Inclusion, value: unknown) => (include.has(name) ? { [name]: value ?? null } : {})
  return {
    elementId: id,
    clientId,
    parentId: groupPath.at(-1) ?? null,
    groupPath,
    kind: kindOf(element),
    name,
    ...roundedBox(element),
    rotation,
    zIndex,
    locked,
    hidden,
    ...when('text', element.kind === 'image' ? null : textOf(element)),
    ...when('style', elementStyle(element)),
    visualBounds: roundedBox(bounds),
    textBounds: layout?.box ?? null,
    ...(layout && { computedLayout: { textLayout: layout } }),
    ...when('shapeData', element.kind === 'shape' ? element.shapeData : null),
    ...when('hyperlink', element.hyperlink),
    ...when('connections', glued && { fromElementId: glued.from?.id, toElementId: glued.to?.id }),
    assets,
    warnings,
    children: await Promise.all(members.map((child) => treeNode(page, child, path, include, call))),
  }
}

/**
 * The host's selection is matched with the pages as they are now: an unknown page gives null, and
 * ids not found directly on the page are dropped. Elements come in page order and not in the order
 * of selection.
 */
function selectionOf(session: VsdxKernelEditorSession, options: VsdxAiOptions) {
  const selection = options.selection?.() ?? {}
  const page = session.peekPages().find(({ id }) => id === selection.pageId)
  const found = page?.elements.filter(({ id }) => selection.elementIds?.includes(id)) ?? []
  return {
    tab: selection.tab ?? null,
    pageId: page?.id ?? null,
    elementIds: found.map(({ id }) => id),
    bounds: found.length ? roundedBox(unionOf(found.map(visualBounds))) : null,
    primaryElementId: selection.primaryElementId ?? found[0]?.id ?? null,
    groupEdit: selection.groupEdit === true,
    zoom: selection.zoom ?? 1,
    viewport: selection.viewport ?? null,
    contentRevision: session.getRevision(),
  }
}

/**
 * Common end of both render commands. Callers must have cut the area to the page and made sure
 * that something is left of it.
 */
async function renderClip(
  page: VsdxPage,
  area: PageRectangle,
  { format = 'png', scale = 1, delivery }: Command,
  call: Call,
) {
  const factor = scale as number
  // The size that comes back, and not the plain product, goes to the exporter, the resource and
  // the answer, so the three agree even where it differs from what was asked.
  const size = vsdxPageImageExportSize(area, { width: area.width * factor, height: area.height * factor })
  const blob = await exportVsdxPageImage(page, { format: format as string, clip: area, ...size })
  const created = await call.resources.create(blob, { extension: format as string, ...size })
  const resource = await deliverAiOutputResource(
    call.resources,
    created,
    (delivery ?? 'handle') as 'handle',
    call.context,
  )
  return { format, mimeType: blob.type, ...size, resource, clip: roundedBox(area), warnings: [] }
}

function renderPage(session: VsdxKernelEditorSession, { id }: VsdxPage, command: Command, call: Call) {
  const page = resolveVsdxPageImageExportPage(session.peekPages(), id)
  const whole = { x: 0, y: 0, width: page.width, height: page.height }
  const asked = (command.clip as PageRectangle | undefined) ?? whole
  // On a page 800 wide, a clip at x 700 with width 200 is cut to width 100. The answer gives the
  // first as requestedClip and the second as clip, so callers can see what was drawn.
  const area = intersectionOf(asked, whole)
  const { commandIndex } = call
  if (!area) {
    const path = `commands[${commandIndex}].clip`
    throw vsdxAiError('ClipOutsidePage', 'The requested clip does not intersect the page.', { commandIndex, path })
  }
  return renderClip(page, area, command, call).then((rendered) => ({
    pageId: id,
    contentRevision: session.getRevision(),
    requestedClip: roundedBox(asked),
    ...rendered,
  }))
}

function renderElements(session: VsdxKernelEditorSession, page: VsdxPage, command: Command, call: Call) {
  const { commandIndex } = call
  const path = `commands[${commandIndex}].elementIds`
  const elements = (command.elementIds as readonly string[]).map((id) =>
    elementOf(page.elements, page.id, id, commandIndex, 'elementIds'),
  )
  // Hidden elements are refused, all in one error, because leaving them out silently would give a
  // picture that lacks something asked for.
  const hidden = elements.filter((element) => element.hidden).map(({ id }) => id)
  if (hidden.length) {
    const message = `Hidden elements cannot be rendered: ${hidden.join(', ')}.`
    throw vsdxAiError('InvalidArgument', message, { commandIndex, path })
  }
  // The schema of elementIds demands at least one id, so there is always a box to start from.
  const union = unionOf(elements.map(visualBounds))
  const { padding = 0, includeContext = false } = command as { padding?: number; includeContext?: boolean }
  // Padding counts on both sides: a union at 100, 50 of 200 by 80 with padding 10 becomes 90, 40
  // of 220 by 100. The cut that follows takes off what lies beyond the page.
  const room = {
    x: union.x - padding,
    y: union.y - padding,
    width: union.width + 2 * padding,
    height: union.height + 2 * padding,
  }
  const area = intersectionOf(room, { x: 0, y: 0, width: page.width, height: page.height })
  if (!area) {
    throw vsdxAiError('ClipOutsidePage', 'The selected elements are outside the page.', { commandIndex, path })
  }
  // Without context, a copy of the page is drawn that holds only the named elements, and the
  // session's page stays as it is. Filtering the page's own list keeps the stacking order whatever
  // the order of the ids, and an id given twice is drawn once.
  const shown = includeContext
    ? resolveVsdxPageImageExportPage(session.peekPages(), page.id)
    : { ...page, elements: page.elements.filter((element) => elements.includes(element)) }
  return renderClip(shown, area, command, call).then((rendered) => ({
    pageId: page.id,
    contentRevision: session.getRevision(),
    elementIds: command.elementIds,
    unionBounds: roundedBox(union),
    includeContext,
    ...rendered,
  }))
}

const EXTENSIONS: Readonly<Record<string, string>> = { 'image/jpeg': 'jpg', 'image/svg+xml': 'svg' }

/**
 * Nothing is stored until the element has proved to be an image whose data URL holds bytes of an
 * image type. treeNode passes the codes of these errors on as warnings, so changing a code changes
 * the answers of page.tree.get too.
 */
async function exportPicture(element: VsdxElement, delivery: string, call: Call) {
  const { commandIndex } = call
  const fail = (code: string, message: string, cause?: unknown) =>
    vsdxAiError(code, message, { commandIndex, path: `commands[${commandIndex}].elementId`, cause })
  const { id } = element
  if (element.kind !== 'image') throw fail('UnsupportedResourceType', `Element ${id} is not an image.`)
  if (!element.src) throw fail('ResourceNotFound', `Image ${id} has no available embedded resource.`)
  if (!element.src.startsWith('data:')) {
    const message = `Image ${id} uses an external reference; only embedded image resources can be exported.`
    throw fail('UnsupportedResourceType', message)
  }
  let content: ReturnType<typeof parseDataUrl>
  try {
    // Both calls stand inside the try, so a failure of either becomes ResourceNotFound with its
    // cause kept.
    content = parseDataUrl(sharedAssets.displaySrc(element.src))
  } catch (cause) {
    throw fail('ResourceNotFound', `The embedded bytes for image ${id} could not be read.`, cause)
  }
  // Catches what parsing lets through without throwing: no result, no bytes, or a type that isn't
  // an image.
  if (!content?.bytes.length || !content.mediaType.startsWith('image/')) {
    throw fail('ResourceNotFound', `The embedded bytes for image ${id} could not be read.`)
  }
  const { bytes, mediaType } = content
  // May be undefined. Spreading that adds nothing, so the picture is still exported, only without
  // its size.
  const size = await pictureSize(bytes, mediaType)
  // Types missing from EXTENSIONS take what follows image/ without a leading x-: image/png gives
  // png and image/x-icon gives icon.
  const created = await call.resources.create(new Blob([bytes], { type: mediaType }), {
    extension: EXTENSIONS[mediaType] ?? mediaType.slice('image/'.length).replace(/^x-/, ''),
    ...size,
  })
  const resource = await deliverAiOutputResource(call.resources, created, delivery as 'handle', call.context)
  return {
    elementId: id,
    mimeType: mediaType,
    ...(size && { originalWidth: size.width, originalHeight: size.height }),
    imageFit: element.imageFit ?? 'fill',
    crop: null,
    resource,
  }
}

/** In pixels; nothing where the picture can't tell. */
async function pictureSize(bytes: Uint8Array<ArrayBuffer>, type: string) {
  // Offset and length are passed because the bytes may be a window into a larger buffer, which
  // would otherwise be read from its start.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  // A PNG starts with these four bytes and holds width and height as big-endian numbers at 16 and
  // 20. Reading them takes 24 bytes; with fewer, getUint32 would throw.
  if (bytes.length >= 24 && view.getUint32(0) === 0x89504e47) {
    return { width: view.getUint32(16), height: view.getUint32(20) }
  }
  // A GIF holds its size in two 16-bit numbers at 6 and 8, lowest byte first, hence the true.
  if (bytes.length >= 10 && String.fromCharCode(...bytes.subarray(0, 3)) === 'GIF') {
    return { width: view.getUint16(6, true), height: view.getUint16(8, true) }
  }
  // Other types need a decoder that not every runtime has. Testing with typeof avoids a
  // ReferenceError where the name doesn't exist.
  if (typeof createImageBitmap === 'undefined') return undefined
  try {
    const { width, height } = await createImageBitmap(new Blob([bytes], { type }))
    return { width, height }
  } catch {
    return undefined
  }
}
