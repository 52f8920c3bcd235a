/*
 * Turns the timing tree of a slide into a flat list of animations in the order of the tree. A
 * TimelineReader goes down through plain containers, but folds a container that is an effect, with
 * the behaviours nested in it, into one entry; loose behaviours and media nodes become entries of
 * their own. Containers hand their trigger down to the effects inside them. Entries are appended
 * to one shared array whose length gives the next timeline index, so a reader serves a single pass
 * over one slide.
 */
import {
  animationEffectText,
  animationReturns,
  type PptxAfterEffect,
  type PptxAnimatedPart,
  type PptxAnimation,
  type PptxBehaviour,
  type PptxEffectSound,
  type PptxIteration,
  type PptxKeyframe,
  type PptxPoint,
  type PptxRepeat,
  type PptxTimingCondition,
} from '@/presentation/model'
import { readColor } from '../theme/color'
import {
  childOf,
  childrenNamed,
  defined,
  descendant,
  findIn,
  isOn,
  numberOf,
  shareOf,
  type XmlElement,
} from '../xml/element'
import type { Scope } from './scope'
import { timingNode } from './transition'

/**
 * The nodes that change something about their target. Only these are collected into an effect;
 * other nodes inside it are passed over.
 */
const BEHAVIOURS: ReadonlySet<string> = new Set(
  'p:anim p:animClr p:animEffect p:animMotion p:animRot p:animScale p:set p:cmd'.split(' '),
)
const MEDIA: ReadonlySet<string> = new Set(['p:audio', 'p:video'])
const CONTAINERS: ReadonlySet<string> = new Set(['p:par', 'p:seq', 'p:excl'])

/**
 * Keeps "indefinite" as a word, so callers have to check for a number before they calculate with
 * the result.
 */
const time = (text: string | undefined): PptxRepeat | undefined =>
  text === undefined ? undefined : text === 'indefinite' ? 'indefinite' : numberOf(text)

/** How often: the file counts in thousandths. */
const repeat = (text: string | undefined): PptxRepeat | undefined => {
  // A repeatCount of "2000" becomes 2, while "indefinite" and a missing value pass through
  // unchanged.
  const count = time(text)
  return typeof count === 'number' ? count / 1000 : count
}

/**
 * The container around the nodes being read, handed down by readAll. An effect gets its parent
 * here and not itself.
 */
interface Container {
  readonly element: XmlElement
  readonly path: string
  /** What has to happen for a sequence that clicks on the slide don't go through. */
  readonly trigger?: PptxTimingCondition
}

/**
 * Finds the condition that waits for something to happen. Conditions that hold just a delay name
 * no event and are skipped.
 */
const eventIn = (conditions: readonly PptxTimingCondition[] | undefined) =>
  conditions?.find(({ event }) => event !== undefined)

/** Reads the effects of a slide in the order of its timeline. */
export function readAnimations(
  root: XmlElement,
  scope: Scope,
  idOf: (shapeId: string) => string,
): readonly PptxAnimation[] {
  const list = findIn(root, 'p:timing', 'p:tnLst')
  if (!list) return []
  const reader = new TimelineReader(scope, idOf)
  reader.readAll(list, undefined, '')
  return reader.animations
}

/**
 * Holds the palette, relationships and id mapping that the values need, and gathers the entries
 * while walking. timelineIndex is taken from the array's length at each push, so entries must be
 * pushed in reading order.
 */
class TimelineReader {
  readonly animations: PptxAnimation[] = []

  constructor(
    private readonly scope: Scope,
    private readonly idOf: (shapeId: string) => string,
  ) {}

  readAll(list: XmlElement | undefined, container: Container | undefined, path: string): void {
    for (const [index, node] of (list?.children ?? []).entries()) {
      // The index counts skipped nodes too, so a path names a position in the tree: the third
      // child of node "0" is "0/2", whatever its siblings are.
      const at = path ? `${path}/${index}` : String(index)
      const common = timeNodeOf(node)
      // A node without common timing is left out along with everything inside it.
      if (!common) continue
      if (CONTAINERS.has(node.name)) {
        const { presetClass, presetID, nodeType = '' } = common.attributes
        // Any one of these signs is enough, so an effect without preset numbers is still
        // recognised by a node type such as "clickEffect". Containers with none of them only group
        // others.
        const isEffect = presetClass !== undefined || presetID !== undefined || nodeType.endsWith('Effect')
        // An interactive sequence sets its own trigger, even if that is undefined; other
        // containers pass on the one they were given. This way an effect deep inside still knows
        // which event starts it.
        const trigger =
          nodeType === 'interactiveSeq' ? eventIn(this.conditions(childOf(common, 'p:stCondLst'))) : container?.trigger
        if (isEffect) this.readEffect(common, container, at)
        else this.readAll(childOf(common, 'p:childTnLst'), { element: node, path: at, trigger }, at)
      } else if (BEHAVIOURS.has(node.name)) this.add(common, [node], container, at)
      else if (MEDIA.has(node.name)) this.readMedia(node, common, container, at)
    }
  }

  private readEffect(common: XmlElement, container: Container | undefined, path: string): void {
    const behaviours = (childOf(common, 'p:childTnLst')?.children ?? []).flatMap(flatBehaviours)
    this.add(common, behaviours, container, path)
  }

  private add(
    common: XmlElement,
    behaviours: readonly XmlElement[],
    container: Container | undefined,
    path: string,
  ): void {
    // Entrances often begin with a p:set that merely makes the shape visible, so the first other
    // behaviour describes the effect better: of p:set and p:animEffect, the latter is taken. With
    // nothing but p:set the first one has to do.
    const main = behaviours.find(({ name }) => name !== 'p:set') ?? behaviours[0]
    const { presetClass, presetID, presetSubtype } = common.attributes
    const presetId = numberOf(presetID)
    const subtype = numberOf(presetSubtype)
    const numbers = { presetClass, presetId, presetSubtype: subtype }
    const known = animationEffectText(numbers)
    const times = this.timesOf(common, behaviours, container)
    // Holds only if the length came from the behaviours and is a number, as an explicit dur
    // already covers the whole effect. The length is then doubled for the way there and back:
    // behaviours of 500 ms give an effect of 1000 ms.
    const returns = animationReturns(numbers) && typeof times.durationMs === 'number' && !common.attributes.dur
    const transition = presetClass === 'entr' ? 'in' : presetClass === 'exit' ? 'out' : undefined
    // Presets that are known say themselves what they do.
    const isMixed = presetClass === 'emph' && !known && behaviours.length > 1
    // One target stands for the whole effect: that of the first behaviour that has any.
    const target = behaviours.map(targetOf).find((one) => one !== undefined)
    const paragraphs = descendant(target, 'p:pRg')?.attributes
    const shape = childOf(target, 'p:spTgt')?.attributes.spid
    // The order of the spreads matters: the doubled length must come after the times it replaces.
    // It also replaces autoReverse with the effect's own setting, since a reversal found on a
    // behaviour is already counted in that length. The path serves as id where the node has none.
    this.animations.push(
      defined({
        id: common.attributes.id ?? path,
        targetElementId: shape === undefined ? undefined : this.idOf(shape),
        targetParagraphs: paragraphs && {
          start: numberOf(paragraphs.st) ?? 0,
          end: numberOf(paragraphs.end) ?? 0,
        },
        targetPart: partOf(descendant(target, 'p:graphicEl')),
        iteration: iterationOf(common),
        afterwards: this.afterwardsOf(common),
        sound: this.soundOf(common),
        timelineIndex: this.animations.length,
        timingPath: path,
        ...this.containerOf(container),
        ...times,
        ...(returns && {
          durationMs: Number(times.durationMs) * 2,
          autoReverse: isOn(common.attributes.autoRev) || undefined,
        }),
        ...(main && this.valuesOf(main)),
        type: known ? 'animEffect' : main?.name.slice(2),
        effect: known ?? main?.attributes.filter ?? main?.attributes.path,
        transition: transition ?? (main?.attributes.transition as 'in' | 'out' | undefined),
        presetClass,
        presetId,
        presetSubtype: subtype || undefined,
        behaviours: isMixed ? behaviours.map((one) => this.behaviourOf(one)) : undefined,
        children: behaviours.length > 0 ? behaviours.map(timingNode) : undefined,
      }),
    )
  }

  private afterwardsOf(common: XmlElement): PptxAfterEffect | undefined {
    for (const node of childOf(common, 'p:subTnLst')?.children ?? []) {
      const { afterEffect, masterRel } = timeNodeOf(node)?.attributes ?? {}
      const { toColor, value } = this.valuesOf(node)
      // Passes over nodes that aren't after-effects, and those that neither set a colour nor hide
      // the target. The first that qualifies decides.
      if (!isOn(afterEffect) || (toColor === undefined && value !== 'hidden')) continue
      // A result without a colour therefore means that the target is hidden.
      return defined({ color: toColor, withNextClick: masterRel === 'nextClick' || undefined })
    }
    return undefined
  }

  private soundOf(common: XmlElement): PptxEffectSound | undefined {
    const sound = findIn(common, 'p:subTnLst', 'p:audio', 'p:cMediaNode', 'p:tgtEl', 'p:sndTgt')?.attributes
    const relId = sound?.['r:embed']
    // Relationship ids are unique only within one part, so the id travels with the path of the
    // part it belongs to.
    return relId ? defined({ relId, sourcePath: this.scope.part.path, name: sound?.name }) : undefined
  }

  private behaviourOf(element: XmlElement): PptxBehaviour {
    // Takes only the values that matter for one step of a mixed effect; timing and target stay
    // with the effect that lists it.
    const { attributes, attributeNames, valueKeyframes, to, value, toColor, valueColor, colorBy, ...more } =
      this.valuesOf(element)
    const { scaleX, scaleY, rotationBy, rotationFrom, rotationTo } = more
    return defined({
      type: element.name.slice(2),
      effect: element.attributes.filter ?? element.attributes.path,
      attributes,
      attributeNames,
      valueKeyframes,
      to,
      value,
      toColor,
      valueColor,
      colorBy,
      scaleX,
      scaleY,
      rotationBy,
      rotationFrom,
      rotationTo,
    })
  }

  private readMedia(node: XmlElement, common: XmlElement, container: Container | undefined, path: string): void {
    const media = childOf(node, 'p:cMediaNode')
    const target = childOf(media, 'p:tgtEl')
    // The target is a shape on the slide or an embedded sound. For a sound alone no element id is
    // given, and the sound is found through the part's relationships.
    const shape = childOf(target, 'p:spTgt')?.attributes.spid
    const sound = childOf(target, 'p:sndTgt')?.attributes
    const { vol, mute, numSld, showWhenStopped } = media?.attributes ?? {}
    // Missing volume counts as half. A missing showWhenStopped stays undefined, so it can be told
    // from an explicit "off".
    this.animations.push(
      defined({
        id: common.attributes.id ?? path,
        targetElementId: shape === undefined ? undefined : this.idOf(shape),
        timelineIndex: this.animations.length,
        timingPath: path,
        ...this.containerOf(container),
        ...this.timesOf(common, []),
        type: node.name.slice(2),
        mediaVolume: shareOf(vol) ?? 0.5,
        mediaMuted: isOn(mute) || undefined,
        mediaDisplay: showWhenStopped === undefined ? undefined : isOn(showWhenStopped),
        mediaSlideCount: numberOf(numSld),
        soundTarget: this.scope.part.relationships.get(sound?.['r:embed'] ?? '')?.partPath,
        soundName: sound?.name,
      }),
    )
  }

  private containerOf(container: Container | undefined): Partial<PptxAnimation> {
    const common = container && timeNodeOf(container.element)
    // Entries at the top of the timeline have no container, and so get none of these fields.
    if (!common) return {}
    const { id, nodeType, dur, fill, restart, repeatDur, spd } = common.attributes
    const start = this.conditions(childOf(common, 'p:stCondLst'))
    // The delay comes from the first start condition without an event, so a wait that follows a
    // click isn't mistaken for the container's own delay.
    return {
      containerType: container.element.name.slice(2),
      containerId: id,
      containerNodeType: nodeType,
      containerAttributes:
        Object.keys(container.element.attributes).length > 0 ? container.element.attributes : undefined,
      containerStartConditions: start,
      containerEndConditions: this.conditions(childOf(common, 'p:endCondLst')),
      containerDurationMs: time(dur),
      containerDelayMs: start?.find(({ event }) => event === undefined)?.delayMs,
      containerFill: fill,
      containerRestart: restart,
      containerRepeatDurationMs: time(repeatDur),
      containerSpeed: shareOf(spd),
    }
  }

  private timesOf(
    common: XmlElement,
    behaviours: readonly XmlElement[],
    container?: Container,
  ): Partial<PptxAnimation> {
    const { dur, restart, nodeType, fill, repeatCount, repeatDur, spd, autoRev, accel, decel } = common.attributes
    const start = this.conditions(childOf(common, 'p:stCondLst'))
    // The node's own event goes before the one inherited from an interactive sequence.
    const trigger = eventIn(start) ?? container?.trigger
    // The node's own values come first and those of its behaviours fill gaps: a missing dur
    // becomes the time until the last behaviour ends, and a missing repeat count the first one
    // found that isn't 0. A delay of 0 is reported as undefined, the same as none.
    return {
      timingAttributes: common.attributes,
      startConditions: start,
      endConditions: this.conditions(childOf(common, 'p:endCondLst')),
      triggerEvent: trigger?.event,
      triggerTargetElementId: trigger?.targetElementId,
      durationMs: time(dur) ?? longest(behaviours),
      delayMs: start?.find(({ event }) => event === undefined)?.delayMs || undefined,
      restart,
      nodeType,
      fill,
      repeatCount:
        repeat(repeatCount) ?? behaviours.map((one) => repeat(timeNodeOf(one)?.attributes.repeatCount)).find(Boolean),
      repeatDurationMs: time(repeatDur),
      speed: shareOf(spd),
      autoReverse: isOn(autoRev) || behaviours.some((one) => isOn(timeNodeOf(one)?.attributes.autoRev)) || undefined,
      accelerate: shareOf(accel),
      decelerate: shareOf(decel),
    }
  }

  /** What a behaviour changes, and from what to what. */
  private valuesOf(behaviour: XmlElement): Partial<PptxAnimation> {
    // Reads all kinds of behaviour with the same code, so fields that don't belong to the kind at
    // hand come out undefined. The after-effect nodes are read through here as well.
    const { attributes } = behaviour
    const common = childOf(behaviour, 'p:cBhvr')
    const names = childrenNamed(childOf(common, 'p:attrNameLst'), 'p:attrName').map(({ text }) => text)
    const frames = childrenNamed(childOf(behaviour, 'p:tavLst'), 'p:tav').map((frame): PptxKeyframe => {
      // p:val wraps its value in an element that tells the type. Colours are resolved through the
      // slide's palette, and other types give their val as text.
      const value = childOf(frame, 'p:val')?.children[0]
      return defined({
        time: (shareOf(frame.attributes.tm) ?? 0) * 100,
        value:
          value?.name === 'p:clrVal' ? readColor(value, this.scope.inheritance.palette)?.css : value?.attributes.val,
        formula: frame.attributes.fmla || undefined,
      })
    })
    const isRotation = behaviour.name === 'p:animRot'
    const isScale = behaviour.name === 'p:animScale'
    // The file counts angles in 60,000ths of a degree, so "5400000" becomes 90. Attributes of the
    // same name on other behaviours aren't angles and are left out.
    const angle = (text: string | undefined) => (isRotation && text !== undefined ? Number(text) / 60_000 : undefined)
    const point = (name: string): PptxPoint | undefined => {
      const element = childOf(behaviour, name)
      // The x decides whether there is a point at all; a y missing beside it counts as 0.
      return element?.attributes.x === undefined
        ? undefined
        : { x: shareOf(element.attributes.x) ?? 0, y: shareOf(element.attributes.y) ?? 0 }
    }
    const [by, from, to] = [point('p:by'), point('p:from'), point('p:to')]
    // A scale states its final size or a factor to grow by, and the final size wins if both are
    // there.
    const scale = isScale ? (to ?? by) : undefined
    // For a p:set this is the typed value it assigns, such as the "hidden" that afterwardsOf looks
    // for.
    const value = findIn(behaviour, 'p:to')?.children[0]
    const color = (name: string) => readColor(childOf(behaviour, name), this.scope.inheritance.palette)?.css
    const isColor = behaviour.name === 'p:animClr'
    // A colour can also change by an amount in hue, saturation and lightness. If at least one is
    // given the others count as 0, and a hue of "7200000" becomes 120 degrees.
    const { h, s, l } = findIn(behaviour, 'p:by', 'p:hsl')?.attributes ?? {}
    // Rotations leave by, from and to undefined and report degrees in fields of their own. For
    // other behaviours the attribute goes before the child element of the same name.
    return {
      attributes: Object.keys(attributes).length > 0 ? attributes : undefined,
      attributeNames: names.length > 0 ? names : undefined,
      valueKeyframes: frames.length > 0 ? frames : undefined,
      commandType: behaviour.name === 'p:cmd' ? attributes.type : undefined,
      command: attributes.cmd,
      by: isRotation ? undefined : (attributes.by ?? by),
      from: isRotation ? undefined : (attributes.from ?? from),
      to: isRotation ? undefined : (attributes.to ?? to),
      value: value?.attributes.val ?? attributes.path,
      fromColor: isColor ? color('p:from') : undefined,
      toColor: isColor ? color('p:to') : undefined,
      valueColor: value?.name === 'p:clrVal' ? readColor(value, this.scope.inheritance.palette)?.css : undefined,
      colorBy:
        h === undefined && s === undefined && l === undefined
          ? undefined
          : { hue: Number(h ?? 0) / 60_000, saturation: shareOf(s) ?? 0, lightness: shareOf(l) ?? 0 },
      calcMode: attributes.calcmode,
      additive: common?.attributes.additive,
      accumulate: common?.attributes.accumulate,
      origin: attributes.origin,
      pathEditMode: attributes.pathEditMode,
      pointsType: attributes.ptsTypes,
      colorSpace: attributes.clrSpc,
      colorDirection: isColor ? attributes.dir : undefined,
      scaleX: scale?.x,
      scaleY: scale?.y,
      rotationBy: angle(attributes.by),
      rotationFrom: angle(attributes.from),
      rotationTo: angle(attributes.to),
    }
  }

  private conditions(list: XmlElement | undefined): readonly PptxTimingCondition[] | undefined {
    const conditions = childrenNamed(list, 'p:cond').map((condition): PptxTimingCondition => {
      // Mapped with the same function as the targets of effects, so a trigger can be matched to
      // its element on the slide.
      const shape = findIn(condition, 'p:tgtEl', 'p:spTgt')?.attributes.spid
      return defined({
        event: condition.attributes.evt,
        delayMs: time(condition.attributes.delay),
        targetElementId: shape === undefined ? undefined : this.idOf(shape),
        timeNodeId: childOf(condition, 'p:tn')?.attributes.val,
        runtimeNode: childOf(condition, 'p:rtn')?.attributes.val,
      })
    })
    // No conditions give undefined and not an empty list, which is why callers read the result
    // with optional chaining.
    return conditions.length > 0 ? conditions : undefined
  }
}

/** The common timing of a container, behaviour or media node. */
export function timeNodeOf(node: XmlElement): XmlElement | undefined {
  // Containers hold the timing directly, behaviours inside p:cBhvr and media inside p:cMediaNode.
  // A node has it in one of these places, so the order of the attempts only saves work.
  return childOf(node, 'p:cTn') ?? findIn(node, 'p:cBhvr', 'p:cTn') ?? findIn(node, 'p:cMediaNode', 'p:cTn')
}

/** The effect takes a text letter by letter, or word by word. */
function iterationOf(common: XmlElement): PptxIteration | undefined {
  const iterate = childOf(common, 'p:iterate')
  const { type, backwards } = iterate?.attributes ?? {}
  // Anything else, including a missing p:iterate, means that the text moves as one.
  if (type !== 'lt' && type !== 'wd') return undefined
  return defined({
    by: type === 'lt' ? 'letter' : 'word',
    intervalShare: shareOf(childOf(iterate, 'p:tmPct')?.attributes.val),
    intervalMs: numberOf(childOf(iterate, 'p:tmAbs')?.attributes.val),
    isBackwards: isOn(backwards) || undefined,
  })
}

/** Charts write numbers below 0 for "all". */
const place = (text: string | undefined) => {
  const index = numberOf(text)
  // 0 has to pass, as it is the first series or category; "-1" gives undefined.
  return index !== undefined && index >= 0 ? index : undefined
}

function partOf(element: XmlElement | undefined): PptxAnimatedPart | undefined {
  const diagram = childOf(element, 'a:dgm')?.attributes
  const chart = childOf(element, 'a:chart')?.attributes
  // The background of a diagram is no shape of its own, so its id is dropped. The part is still
  // returned, which keeps it apart from an effect on the whole element.
  if (diagram) return defined({ diagramShapeId: diagram.bldStep === 'bg' ? undefined : diagram.id })
  return chart && defined({ series: place(chart.seriesIdx), category: place(chart.categoryIdx) })
}

const targetOf = (behaviour: XmlElement) => findIn(behaviour, 'p:cBhvr', 'p:tgtEl')

/** Effects that come in parts have containers of their own inside. */
function flatBehaviours(node: XmlElement): XmlElement[] {
  // Media and unknown nodes give an empty list and so vanish from the effect. Nested containers
  // are opened to any depth, and the behaviours keep their order.
  if (!CONTAINERS.has(node.name)) return BEHAVIOURS.has(node.name) ? [node] : []
  return (childOf(timeNodeOf(node), 'p:childTnLst')?.children ?? []).flatMap(flatBehaviours)
}

/** Until the last behaviour is through. */
function longest(behaviours: readonly XmlElement[]): number | undefined {
  // Stays undefined if no behaviour has a length in numbers, so that an unknown length isn't taken
  // for 0.
  let end: number | undefined
  for (const behaviour of behaviours) {
    const common = timeNodeOf(behaviour)
    const duration = numberOf(common?.attributes.dur)
    if (duration === undefined) continue
    // The delay counts towards the end: 1000 ms after a delay of 500 ends at 1500, later than 1200
    // ms without a delay, so the result is 1500.
    const delay = numberOf(findIn(common, 'p:stCondLst', 'p:cond')?.attributes.delay) ?? 0
    end = Math.max(end ?? 0, duration + delay)
  }
  return end
}
