/*
 * Turns commands that insert a shape, text box, picture, line or connector into a plan: the
 * actions to carry out, an effect count and the IDs created. A planner checks its command and
 * throws an error that carries the command's index, builds the element with an identity from the
 * batch, notes it there and returns the actions. Lines and connectors first settle which elements
 * and sides they hold on to, then meet in one function that fixes the connection points and draws
 * the path. Connection points added on the way are kept in a map on the batch, so that later ends
 * count on from them.
 */
import { encodeBase64 } from '@/ooxml'
import type { AiCommandInput } from '@/core/ai'
import { presetShapeNames } from '@/graphics/shapes'
import {
  type Point,
  shapeFromPreset,
  type VsdxConnector,
  type VsdxElement,
  type VsdxImage,
  type VsdxPage,
  type VsdxShape,
} from '../../model'
import { BUILT_IN_STENCIL_PRESETS } from '../../stencils'
import { elementOf, vsdxAiError } from './error'
import { facingSides, type GlueRequest, resolveGlueConnectionPoint, resolveGlueSite, type ResolvedGlue } from './glue'
import type { Plan, WriteBatch } from './write-batch'

type Fields = Readonly<Record<string, unknown>>

/** The record with those fields that have a value worth keeping. */
const given = (fields: Fields): Fields =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined && value !== ''))

/**
 * Accepted without a look at the presets, and compared by exact case. The last two are the types
 * that planShape falls back to, so an element's own type can be handed back to element.update.
 */
const BOXES: readonly unknown[] = ['rect', 'rectangle', 'flowChartProcess', 'Shape', 'TextBox']

/** A name that has no outline would be drawn as a box. Shapes of the page may lend theirs, whatever it is. */
export function assertOutline(batch: WriteBatch, page: VsdxPage, { shapeType }: Fields, index: number, path: string) {
  // No shapeType at all passes, since nothing is asked for then. A null would be looked up as the
  // word "null", which is why planUpdate turns it into undefined first.
  const isKnown = shapeType === undefined || BOXES.includes(shapeType) || presetShapeNames.includes(String(shapeType))
  if (isKnown || batch.elementsOf(page).some((one) => 'shapeType' in one && one.shapeType === shapeType)) return
  const message = `There is no outline ${JSON.stringify(shapeType)}. Allowed: rect, ${presetShapeNames.join(', ')}`
  throw vsdxAiError('InvalidArgument', message, { commandIndex: index, path: `commands[${index}].${path}` })
}

/** Nobody would see a shape without width or height. */
export function assertSize({ width, height }: Fields, index: number, path = ''): void {
  // A missing measure becomes NaN, which fails the test as 0 and negative numbers do. Width is
  // named first when both are wrong. The path prefix lets planUpdate point at
  // commands[2].changes.height, where an insertion has commands[2].height.
  const field = Number(width) > 0 ? (Number(height) > 0 ? undefined : 'height') : 'width'
  if (!field) return
  const message = `A shape needs a ${field} above 0. line.insert draws lines.`
  throw vsdxAiError('InvalidArgument', message, { commandIndex: index, path: `commands[${index}].${path}${field}` })
}

/** Lanes and phase lines have their words in a place of their own, which their outline alone doesn't tell. */
const lanePreset = ({ masterId, shapeType }: Fields) =>
  masterId === undefined && String(shapeType).startsWith('crossFunctional')
    ? BUILT_IN_STENCIL_PRESETS.find((preset) => preset.shapeType === shapeType)
    : undefined

/** Plans that add something to a page. */
export function planShape(batch: WriteBatch, page: VsdxPage, command: AiCommandInput, index: number): Plan {
  assertOutline(batch, page, command, index, 'shapeType')
  assertSize(command, index)
  const isText = command.type === 'text-box.insert'
  const { x, y, width, height, name, altText, semanticRole, cornerRadius, style = {} } = command as Fields
  // Fill is taken out of the style because text boxes have a default of their own for it below.
  const { fill, ...look } = style as Fields
  const identity = batch.identity(page, command, index, isText ? 'text' : 'shape')
  const lane = lanePreset(command)
  // A lane preset is found only without a masterId, so a master that the command names isn't
  // displaced by one.
  const master = lane ?? batch.master(command.masterId, index)
  const size = { width: width as number, height: height as number }
  // Another outline or round corners take the place of what the master draws.
  const isReshaped = (command.shapeType !== undefined && !lane) || cornerRadius !== undefined
  // Later spreads win: first what the master draws, then the blanked outline, the identity, and
  // the command's own fields. Optional fields go through given, so that an undefined one doesn't
  // wipe out what the master brought. Text doesn't: an empty text is kept as such, and a lane gets
  // the command's text even if that is undefined. The size of the master, where it has one, goes
  // before the wanted size when its shape is drawn.
  const element = {
    ...(master && shapeFromPreset({ label: '', ...size, ...master }, page, identity)),
    ...(isReshaped && { geometry: undefined, path: undefined }),
    ...identity,
    kind: 'shape',
    shapeType: command.shapeType ?? master?.shapeType ?? (isText ? 'TextBox' : 'Shape'),
    x,
    y,
    width,
    height,
    ...given({ name, altText, semanticRole, cornerRadius }),
    ...((command.text !== undefined || lane) && { text: command.text }),
    ...given(look),
    ...given({ fill: fill ?? (isText ? 'transparent' : undefined) }),
    ...(isText && { stroke: look.stroke ?? 'none' }),
  } as unknown as VsdxShape
  // Noted at the size that the command asks for, not at the master's, so that lines planned later
  // end at the final outline.
  batch.note(page, element)
  const pageId = page.id
  if (isText) {
    // A text box is added at its final size in one action, without the resizing step below.
    const actions = [{ type: 'text-box.insert', pageId, textBox: element } as const]
    return { actions, effectCount: 1, createdIds: [element.id] }
  }
  // Words, bands and members follow when what the master draws gets another size.
  const own = { ...size, ...(master?.width && master.height && { width: master.width, height: master.height }) }
  // With a master of 100 by 50 and a command for 200 by 50, the shape is added at 100 by 50 and
  // then updated to 200 by 50. Without a master size, or with an equal one, the update is left
  // out. Either way it counts as one effect.
  const isResized = own.width !== width || own.height !== height
  return {
    actions: [
      { type: 'element.add', pageId, element: { ...element, ...own } },
      ...(isResized ? [{ type: 'element.update', pageId, elementId: element.id, changes: size } as const] : []),
    ],
    effectCount: 1,
    createdIds: [element.id],
  }
}

/**
 * Types by file extension, for blobs whose declared type isn't among the accepted ones.
 */
const PICTURES: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  svg: 'image/svg+xml',
}
/**
 * Serves twice: it tells the host what may come back, and it is what the declared type of a blob
 * is held against.
 */
const ACCEPTED = ['image/png', 'image/jpeg', 'image/gif', 'image/svg+xml']

/** What the host gives for a path. */
interface ResolvedResource {
  /**
   * Takes precedence over the url, which is used just where there is no blob.
   */
  readonly blob?: Blob
  readonly mimeType?: string
  readonly fileName?: string
  readonly size?: number
  readonly url?: string
}

/**
 * Waits for the host to turn the path into a picture, then plans its insertion. A host that fails,
 * a picture that is too large and an unsupported type end in different errors, and nothing is
 * noted in the batch before all of them are ruled out.
 */
export async function planPicture(
  batch: WriteBatch,
  page: VsdxPage,
  command: AiCommandInput,
  commandIndex: number,
): Promise<Plan> {
  const { path, x, y, width, height, altText, imageFit, opacity } = command as Fields
  // Checked before the host is asked, so that a client ID already in use doesn't cost a look-up of
  // the picture.
  batch.assertNewClientId(page, command, commandIndex)
  const { resolveResource, maxPictureBytes } = batch.host
  if (!resolveResource) {
    const message = 'image.insertFromPath is not enabled: the host did not provide a resource resolver.'
    throw vsdxAiError('NotSupported', message, { commandIndex })
  }
  const place = { commandIndex, path: `commands[${commandIndex}].path` }
  let resource: ResolvedResource
  try {
    const request = { path, kind: 'image', operation: 'insert', accept: ACCEPTED }
    // A host that returns nothing is treated like one that returns an empty resource:
    // pictureSource then reports that neither url nor blob is there.
    resource = ((await resolveResource(request, batch.host.getContext())) ?? {}) as ResolvedResource
  } catch (cause) {
    throw vsdxAiError('InvalidArgument', 'The host could not resolve the picture path', { ...place, cause })
  }
  // The larger of the stated and the actual size counts: a stated 10 with a blob of 5000 gives
  // 5000. The test comes before the bytes are read and encoded, and a picture of exactly the limit
  // passes.
  const size = Math.max(resource.size ?? 0, resource.blob?.size ?? 0)
  if (size > maxPictureBytes) {
    const message = `A picture may have at most ${maxPictureBytes} bytes; this one has ${size}.`
    throw vsdxAiError('LimitExceeded', message, place)
  }
  const src = await pictureSource(resource, String(path), place)
  // Only undefined and empty values are dropped from the optional fields, so an opacity of 0
  // stays.
  const image = {
    ...batch.identity(page, command, commandIndex, 'image'),
    kind: 'image',
    x,
    y,
    width,
    height,
    src,
    ...given({ altText, name: resource.fileName, imageFit, opacity }),
  } as unknown as VsdxImage
  batch.note(page, image)
  return {
    actions: [{ type: 'image.insert', pageId: page.id, image }],
    effectCount: 1,
    createdIds: [image.id],
  }
}

async function pictureSource(
  { blob, mimeType, fileName, url }: ResolvedResource,
  path: string,
  place: { commandIndex: number; path: string },
): Promise<string> {
  // Without a blob the url becomes the source as it is, and no type is checked.
  if (!blob) {
    if (url) return url
    throw vsdxAiError('NotSupported', 'The host resource resolver must return a non-empty `url` or a `blob`.', {
      commandIndex: place.commandIndex,
    })
  }
  // Parameters and case don't matter: "Image/PNG; q=1" becomes "image/png". An empty mimeType
  // gives way to the type of the blob.
  const declared = (mimeType || blob.type).toLowerCase().split(';')[0]!.trim()
  // A blob declared as application/octet-stream with the file name "photo.JPG" still becomes
  // image/jpeg by its extension. The path that the command gave stands in for a missing file name.
  const type = ACCEPTED.includes(declared) ? declared : PICTURES[extensionOf(fileName || path)]
  if (!type) throw vsdxAiError('InvalidArgument', 'Supported AI pictures are PNG, JPEG, GIF, and SVG.', place)
  return `data:${type};base64,${encodeBase64(new Uint8Array(await blob.arrayBuffer()))}`
}

/** Of the last part of a path, without what follows a "?" or "#". */
const extensionOf = (path: string): string =>
  path
    .split(/[\\/]/)
    .at(-1)!
    .replace(/[?#].*$/, '')
    .split('.')
    .at(-1)!
    .toLowerCase()

/**
 * One glued end before its connection point is settled: glue may still lack a pointIndex, which
 * planConnection fills in.
 */
interface EndOfLine {
  readonly element: VsdxElement
  readonly glue: ResolvedGlue
}

function elementFor(
  batch: WriteBatch,
  page: VsdxPage,
  request: GlueRequest,
  commandIndex: number,
  field: 'from' | 'to',
): VsdxElement {
  const path = `commands[${commandIndex}].${field}`
  const { elementId, clientId } = request
  // The two tests are equal when both names are given and when neither is; both cases are refused.
  if ((elementId === undefined) === (clientId === undefined)) {
    throw vsdxAiError('InvalidArgument', `${field} needs exactly one of elementId or clientId`, { commandIndex, path })
  }
  const elements = batch.elementsOf(page)
  // Searches what the batch holds for the page, so a line can join shapes that earlier commands of
  // the same call inserted.
  const element = elements.find((one) => (elementId === undefined ? one.clientId === clientId : one.id === elementId))
  if (!element) {
    const name = elementId === undefined ? `client ID ${clientId}` : `element ID ${elementId}`
    throw vsdxAiError('InvalidArgument', `Unknown ${name} on page ${page.id}.`, { commandIndex, path })
  }
  return element
}

interface Ends<End> {
  readonly from: End
  readonly to: End
}

/** Ends without a side of their own hold on to where the two elements face each other. */
function endsOf(
  elements: Ends<VsdxElement>,
  others: readonly VsdxElement[],
  requests: Partial<Ends<GlueRequest>> = {},
): Ends<EndOfLine> {
  // Worked out even if both requests name a side, since these sides are just the defaults that
  // resolveGlueSite falls back to.
  const sides = facingSides(elements.from, elements.to, others)
  const endOf = (field: 'from' | 'to') => ({
    element: elements[field],
    glue: resolveGlueSite(elements[field], requests[field], sides[field]),
  })
  return { from: endOf('from'), to: endOf('to') }
}

export function planLine(batch: WriteBatch, page: VsdxPage, command: AiCommandInput, commandIndex: number): Plan {
  const { glue = 'none', from, to, start, end, points, style = {} } = command as Fields
  // The glue mode says which ends hold on to an element: "both" sets the two flags, "none"
  // neither.
  const ends = { from: ['start', 'both'].includes(glue as string), to: ['end', 'both'].includes(glue as string) }
  for (const [field, name] of [
    ['from', 'start'],
    ['to', 'end'],
  ] as const) {
    // An end must be glued exactly when its element is given. Glue "start" without from is
    // refused, and so is from with glue "end".
    if (ends[field] === (command[field] !== undefined)) continue
    const message = `line.insert ${name} glue requires ${field}, and ${field} requires ${name} glue`
    throw vsdxAiError('InvalidArgument', message, { commandIndex, path: `commands[${commandIndex}].${field}` })
  }
  // The other end may be a free point, so there aren't always two elements to compare: a glued
  // start leaves to the right and a glued end comes in from the left, unless the request names a
  // side.
  const endOf = (field: 'from' | 'to', request: GlueRequest, side: 'left' | 'right'): EndOfLine => {
    const element = elementFor(batch, page, request, commandIndex, field)
    return { element, glue: resolveGlueSite(element, request, side) }
  }
  // An empty list of points has length 0 and counts as no bends, which makes the line straight.
  const hasBends = (points as readonly Point[] | undefined)?.length
  return planConnection(batch, page, command, commandIndex, {
    prefix: 'line',
    from: ends.from ? endOf('from', from as GlueRequest, 'right') : undefined,
    to: ends.to ? endOf('to', to as GlueRequest, 'left') : undefined,
    start: start as Point,
    end: end as Point,
    fields: {
      edgeKind: 'line',
      connectorType: hasBends ? 'elbow' : 'straight',
      routeMode: hasBends ? 'manual' : 'straight',
      dashPattern: 'solid',
      ...edgeLook(style as Fields),
    },
  })
}

export function planConnector(batch: WriteBatch, page: VsdxPage, command: AiCommandInput, commandIndex: number): Plan {
  const { from, to, fromElementId, toElementId, routeMode, connectorType, points, text, style = {} } = command as Fields
  // Elements can be named by from and to or by the two ID fields. The pair from and to wins if
  // both are there, and half of that pair is refused even beside complete IDs.
  const isMissing = from === undefined && (fromElementId === undefined || toElementId === undefined)
  if ((from === undefined) !== (to === undefined) || isMissing) {
    const path = `commands[${commandIndex}]`
    throw vsdxAiError('InvalidArgument', 'connector.connect needs both from and to', { commandIndex, path })
  }
  const byId = (id: unknown, field: 'fromElementId' | 'toElementId') =>
    elementOf(batch.elementsOf(page), page.id, id, commandIndex, field)
  // Includes connectors planned earlier in the call, so that facingSides can avoid sides where
  // their opposite ends already sit.
  const others = batch.elementsOf(page)
  const ends = from
    ? endsOf(
        {
          from: elementFor(batch, page, from, commandIndex, 'from'),
          to: elementFor(batch, page, to as GlueRequest, commandIndex, 'to'),
        },
        others,
        { from, to: to as GlueRequest },
      )
    : endsOf({ from: byId(fromElementId, 'fromElementId'), to: byId(toElementId, 'toElementId') }, others)
  // Compares the elements found, not their names, as one end may go by element ID and the other by
  // client ID.
  if (ends.from.element === ends.to.element) {
    const path = `commands[${commandIndex}].toElementId`
    throw vsdxAiError('InvalidArgument', 'connector.connect needs two different elements', { commandIndex, path })
  }
  const { stroke, strokeWidth, startArrow, endArrow = 'triangle', dashPattern } = command as Fields
  const hasBends = (points as readonly Point[] | undefined)?.length
  // A stated routeMode wins; bends alone make it manual. Otherwise it stays undefined, is dropped
  // by given, and the connector becomes an elbow unless connectorType says otherwise.
  const mode = routeMode ?? (hasBends ? 'manual' : undefined)
  return planConnection(batch, page, command, commandIndex, {
    prefix: 'connector',
    ...ends,
    start: ends.from.glue.point,
    end: ends.to.glue.point,
    fields: {
      edgeKind: 'connector',
      connectorType: connectorType ?? (mode === 'straight' ? 'straight' : 'elbow'),
      ...given({ routeMode: mode, stroke, strokeWidth, startArrow, endArrow, dashPattern }),
      ...(text !== undefined && { text }),
      ...edgeLook(style as Fields),
    },
  })
}

function edgeLook({ opacity, ...style }: Fields): Fields {
  // Edges keep their opacity as strokeOpacity; planUpdate renames it in the same way.
  return given({ ...style, strokeOpacity: opacity })
}

interface Connection {
  readonly prefix: 'line' | 'connector'
  /**
   * Undefined for a free end, which then stays at start or end as given.
   */
  readonly from: EndOfLine | undefined
  readonly to: EndOfLine | undefined
  readonly start: Point
  readonly end: Point
  readonly fields: Fields
}

function planConnection(
  batch: WriteBatch,
  page: VsdxPage,
  command: AiCommandInput,
  commandIndex: number,
  { prefix, fields, ...connection }: Connection,
): Plan {
  batch.assertNewClientId(page, command, commandIndex)
  const actions: Plan['actions'][number][] = []
  const glueFields: Record<string, unknown> = {}
  const ends = { from: connection.start, to: connection.end }
  // The order matters when both ends hold on to one shape. If it has 4 points and both places are
  // new, from gets index 4 and to gets index 5, and the second action carries all 6 points.
  for (const field of ['from', 'to'] as const) {
    const end = connection[field]
    if (!end) continue
    const place = { pageId: page.id, commandIndex, field, points: batch.connectionPointsByElementId }
    const { glue, action } = resolveGlueConnectionPoint(end.element, end.glue, place)
    // Goes ahead of the line itself, so that the point exists when the line refers to its index.
    if (action) actions.push(action)
    // Replaces the point found earlier, because a connectionPointId can lie elsewhere than the
    // side that was assumed.
    ends[field] = glue.point
    // The sourceShapeId, not the element ID: facingSides compares the same field to see where
    // other lines end.
    glueFields[`${field}ShapeId`] = end.element.sourceShapeId
    glueFields[`${field}ConnectionSite`] = glue.side
    glueFields[`${field}ConnectionPosition`] = glue.position
    glueFields[`${field}ConnectionPointIndex`] = glue.pointIndex
  }
  const bends = (command.points as readonly Point[] | undefined) ?? []
  // Given bends are drawn even for an elbow; only an elbow without any is left to routing.
  const isRouted = fields.connectorType === 'elbow' && !bends.length
  // Ends (0, 0) and (50, 80) with a bend at (50, 0) give the path "M 0 0 L 50 0 L 50 80".
  const line = [ends.from, ...bends, ends.to]
  // Width and height are the signed way from start to end: from (300, 100) to (100, 150) they are
  // -200 and 50. The glue fields come after the look, so a style can't overwrite them.
  const element = {
    ...batch.identity(page, command, commandIndex, prefix),
    kind: 'connector',
    x: ends.from.x,
    y: ends.from.y,
    width: ends.to.x - ends.from.x,
    height: ends.to.y - ends.from.y,
    stroke: '#4472C4',
    strokeWidth: 1.5,
    ...fields,
    ...glueFields,
    ...(bends.length && { routePoints: bends }),
    // An elbow without bends finds its own way.
    path: isRouted ? '' : line.map(({ x, y }, i) => `${i ? 'L' : 'M'} ${x} ${y}`).join(' '),
  } as unknown as VsdxConnector
  batch.note(page, element)
  actions.push({ type: 'element.add', pageId: page.id, element })
  return { actions, effectCount: 1, createdIds: [element.id] }
}
