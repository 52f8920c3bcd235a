/*
 * Turns the markup of shapes and connectors into elements of the presentation model and works out
 * what their text inherits. A shape and the shapes it inherits from are lined up nearest first:
 * outline, look and body properties are read in that order, while list styles are laid from the
 * farthest to the nearest. Text starts from a cascade for plain text or one for its placeholder
 * role, kept in the inheritance's cache so that slides of one layout reuse it. Connectors read
 * their own properties alone and carry no text.
 */
import type { PptxConnector, PptxConnectorEnd, PptxElement, PptxPaint, PptxRunStyle } from '@/presentation/model'
import { connectorPoints } from '@/presentation/model'
import { readAdjustments, readCustomGeometry } from '../drawing/geometry'
import { readTextBody } from '../text/body'
import { cascadeOver, type TextCascade, withRunStyle } from '../text/cascade'
import { readParagraphs } from '../text/paragraphs'
import { shownStyle, themeTypeface } from '../text/run-style'
import { childNamed, childOf, defined, descendant, findIn, isOn, numberOf, type XmlElement } from '../xml/element'
import type { ElementContext } from './element-context'
import { kindPropertiesOf } from './facts'
import { readShapeLook, readStyleFont } from './look'
import { placeholderRole } from './placeholders'
import { cached, type Scope } from './scope'

const LINES = /^(?:line|lineInv|straightConnector1|bentConnector\d|curvedConnector\d)$/

/** The outline of a shape or picture by its own properties and those that it inherits. */
export function readOutline(
  properties: readonly XmlElement[],
  width: number,
  height: number,
): Pick<PptxPaint, 'shapeType' | 'shapeAdjustments' | 'customGeometry'> {
  // The nearest source that names a geometry ends the search, even if it is a plain rect. A shape
  // with its own rect therefore doesn't take an ellipse from its layout.
  for (const source of properties) {
    const custom = childOf(source, 'a:custGeom')
    // Sizes come in pixels, while custom geometry is given EMU, 9525 to a pixel at 96 dpi: a width
    // of 100 becomes 952500.
    if (custom) return defined({ customGeometry: readCustomGeometry(custom, width * 9525, height * 9525) })
    const preset = childOf(source, 'a:prstGeom')
    if (!preset) continue
    const { prst } = preset.attributes
    return defined({
      shapeType: prst === 'rect' ? undefined : prst,
      shapeAdjustments: readAdjustments(preset),
    })
  }
  return {}
}

/** What text inherits that stands on a slide, but in no placeholder. */
export function plainCascade(scope: Scope): TextCascade {
  const { inheritance } = scope
  return cached(inheritance, 'plain text', () => {
    const other = childOf(inheritance.textStyles, 'p:otherStyle')
    // The presentation's default is laid over the master's other style here; placeholderCascade
    // lays them the other way round.
    return cascadeOver(cascadeOver(undefined, other, scope), inheritance.defaultTextStyle, scope)
  })
}

function placeholderCascade(role: string, scope: Scope): TextCascade {
  const { inheritance } = scope
  // The key holds the role, since titles, bodies and all other roles start from different lists of
  // the master.
  return cached(inheritance, `text of ${role}`, () => {
    const styles = inheritance.textStyles
    const name = role === 'title' ? 'p:titleStyle' : role === 'body' ? 'p:bodyStyle' : 'p:otherStyle'
    // Masters of notes have one style for everything.
    const list = styles?.name === 'p:notesStyle' ? styles : childOf(styles, name)
    return cascadeOver(cascadeOver(undefined, inheritance.defaultTextStyle, scope), list, scope)
  })
}

/** What the paragraphs of a shape inherit, its own list style included. */
export function shapeCascade(
  node: XmlElement,
  inherited: readonly XmlElement[],
  role: string | undefined,
  scope: Scope,
): TextCascade {
  let cascade = role === undefined ? plainCascade(scope) : placeholderCascade(role, scope)
  const font = readStyleFont(childNamed(node, 'style'), scope)
  if (font && role === undefined) {
    const { color, font: face } = font
    const typeface = themeTypeface(face, scope.inheritance)
    // The key needn't name the cascade below: without a role it is the plain one of this same
    // inheritance. If placeholders came in here, two roles with equal colour and font would share
    // one entry.
    const key = `${color?.css} ${color?.ref} ${face}`
    const below = cascade
    cascade = cached(scope.inheritance, key, () =>
      withRunStyle(below, (run): PptxRunStyle => ({
        ...run,
        ...(color && { color: color.css }),
        ...(typeface && { fontFamily: typeface }),
        themeRefs: {
          ...run.themeRefs,
          ...(color?.ref && { color: color.ref }),
          ...(face && { fontFamily: face }),
        },
      })),
    )
  }
  // Inherited shapes come nearest first, so they are turned round: the layout's list style goes
  // over the master's.
  for (const shape of inherited.toReversed()) {
    cascade = cascadeOver(cascade, childOf(childNamed(shape, 'txBody'), 'a:lstStyle'), scope)
  }
  // The shape's own list style goes on last and isn't cached, as it belongs to this node alone.
  return cascadeOver(cascade, childOf(childNamed(node, 'txBody'), 'a:lstStyle'), scope)
}

/**
 * These elements come from no markup, so their positions are all zero.
 */
const nothing = { attributes: {}, text: '', start: 0, end: 0, contentStart: 0, contentEnd: 0 }
/** Of shapes that other programs write without any: people type into them like into others. */
const EMPTY_BODY: XmlElement = { ...nothing, name: 'p:txBody', children: [{ ...nothing, name: 'a:p', children: [] }] }

/** The text of a shape, be it empty; nothing for lines, and for what diagrams draw around their texts. */
function bodyOf(node: XmlElement, isLine: boolean): XmlElement | undefined {
  const body = childNamed(node, 'txBody') ?? (node.name.startsWith('dsp:') ? undefined : EMPTY_BODY)
  // A line without text becomes a plain shape, which also drops the empty body given to it above.
  // A line with text keeps it.
  return isLine && body && !hasText(body) ? undefined : body
}

/**
 * The presence of a run's text element or of a field is enough, even if it holds no characters.
 */
const hasText = (body: XmlElement) => descendant(body, 'a:t') !== undefined || descendant(body, 'a:fld') !== undefined

export function readShape(node: XmlElement, context: ElementContext): PptxElement {
  const { scope, base, inherited, groupFill } = context
  const sources = [node, ...inherited]
  const properties = sources.map((one) => childNamed(one, 'spPr')).filter((one) => one !== undefined)
  // The nearest style is taken whole; styles of several sources aren't mixed.
  const style = sources.map((one) => childNamed(one, 'style')).find((one) => one !== undefined)
  const outline = readOutline(properties, base.width, base.height)
  const look = {
    ...outline,
    ...readShapeLook(properties, style, scope, groupFill),
    ...(isOn(node.attributes.useBgFill) && { useBackgroundFill: true }),
  }
  // A rect has no shape type by now, so it is tested as an empty name and doesn't count as a line.
  const body = bodyOf(node, LINES.test(outline.shapeType ?? ''))
  if (!body) return { ...base, ...look, type: 'shape' }
  const role = base.placeholder ? placeholderRole(base.placeholder.type) : undefined
  const cascade = shapeCascade(node, inherited, role, scope)
  const bodies = sources.map((one) => childOf(childNamed(one, 'txBody'), 'a:bodyPr')).filter((one) => one !== undefined)
  const frame = readTextBody(bodies)
  return {
    ...base,
    ...look,
    ...frame,
    ...textFrameOf(node, frame.padding),
    type: 'text',
    paragraphs: readParagraphs(body, cascade, scope),
    defaultRunStyle: shownStyle(cascade.level(0).run),
    ...(isOn(kindPropertiesOf(node)?.attributes.txBox) && { isTextBox: true }),
  }
}

/**
 * Shapes of diagrams say where their text stands; the room around it says the same. Turned shapes turn their text back,
 * so that it can be read.
 */
function textFrameOf(node: XmlElement, padding: { left?: number; top?: number; right?: number; bottom?: number } = {}) {
  const text = childNamed(node, 'txXfrm')
  const shape = findIn(childNamed(node, 'spPr'), 'a:xfrm')
  if (!text || !shape) return {}
  // Angles are written in 60000ths of a degree: 5400000 is 90.
  const turnOf = (transform: XmlElement) => (numberOf(transform.attributes.rot) ?? 0) / 60_000
  const place = (transform: XmlElement) => {
    const [offset, size] = [childOf(transform, 'a:off')?.attributes, childOf(transform, 'a:ext')?.attributes]
    const value = (one: string | undefined) => (numberOf(one) ?? 0) / 9525
    return { x: value(offset?.x), y: value(offset?.y), width: value(size?.cx), height: value(size?.cy) }
  }
  const [inner, plain] = [place(text), place(shape)]
  const turn = turnOf(text)
  // The box is turned about its centre. A shape at 0, 0 of 200 by 100 becomes one at 50, -50 of
  // 100 by 200, and both have their centre at 100, 50.
  const isOnSide = turn % 180 !== 0
  // As the text sees it, a shape on its side is as wide as it was high.
  const outer = isOnSide
    ? {
        x: plain.x + (plain.width - plain.height) / 2,
        y: plain.y + (plain.height - plain.width) / 2,
        width: plain.height,
        height: plain.width,
      }
    : plain
  // The room between both boxes is added to the padding of the body. With a shape 200 wide and a
  // text 150 wide that starts 20 from its left, 20 is added on the left and 30 on the right. Text
  // that reaches beyond the shape makes these negative.
  const { left = 0, top = 0, right = 0, bottom = 0 } = padding
  return {
    ...(turn % 360 !== 0 && { textRotation: turn }),
    padding: {
      left: left + inner.x - outer.x,
      top: top + inner.y - outer.y,
      right: right + outer.x + outer.width - inner.x - inner.width,
      bottom: bottom + outer.y + outer.height - inner.y - inner.height,
    },
  }
}

export function readConnector(node: XmlElement, context: ElementContext): PptxElement {
  const { scope, base, idOf } = context
  const properties = childNamed(node, 'spPr')
  const preset = childOf(properties, 'a:prstGeom')
  const { prst = 'line' } = preset?.attributes ?? {}
  // A connector without a preset geometry counts as a line, hence as straight.
  const type = prst.startsWith('bent') ? 'elbow' : prst.startsWith('curved') ? 'curved' : 'straight'
  const ends = kindPropertiesOf(node)
  const [start, end] = connectorPoints(base)
  // An end that names no shape stays a free point. Otherwise the file's id is turned into that of
  // the model, and a missing index means site 0.
  const glued = (name: string): Partial<PptxConnectorEnd> => {
    const { id, idx } = childOf(ends, name)?.attributes ?? {}
    return id === undefined ? {} : { elementId: idOf(id), site: numberOf(idx) ?? 0 }
  }
  const adjustments = readAdjustments(preset)
  // The preset is kept for names ending in Connector2, 4 or 5, which the type alone can't tell
  // apart: bentConnector4 is an elbow with its preset, bentConnector3 just an elbow.
  const connector: PptxConnector = {
    type,
    ...(/Connector[245]$/.test(prst) && { preset: prst }),
    start: { ...start, ...glued('a:stCxn') },
    end: { ...end, ...glued('a:endCxn') },
  }
  return {
    ...base,
    ...readShapeLook(properties ? [properties] : [], childNamed(node, 'style'), scope),
    type: 'shape',
    shapeType: 'line',
    ...(adjustments && { shapeAdjustments: adjustments }),
    connector,
  }
}
