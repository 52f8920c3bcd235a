/*
 * Brings the `p:timing` of a slide in line with its animation records and media elements.
 * `writeTiming` reads what is there, keeps the nodes of effects that are still the same kind,
 * makes new ones for the others, and sorts them into steps of the main sequence or into sequences
 * that a click on a shape begins. Playback and the build list come after that. Until the end, ids
 * may be placeholders such as `0`, `main` or `new …`, which is why `renumber` has to run last.
 */
import { tag } from '@/ooxml'
import { isEqual } from '@/schema'
import type {
  PptxAfterEffect,
  PptxAnimation,
  PptxEffectSound,
  PptxElement,
  PptxIteration,
  PptxMediaElement,
} from '@/presentation/model'
import { isStepEffect } from '../edit/timeline'
import { readAnimations, timeNodeOf } from '../read/animations'
import { type EditableElement, fragment, newElement } from '../xml/editable'
import { behavioursXml } from './effect-markup'
import type { ElementNames } from './element'
import type { PartWriter } from './part-writer'

/**
 * Nodes that can hold others in time. Unless one is marked as an effect itself, searches go
 * through it and cleaning may remove it.
 */
const CONTAINERS: ReadonlySet<string> = new Set(['p:par', 'p:seq', 'p:excl'])
const MEDIA: ReadonlySet<string> = new Set(['p:audio', 'p:video'])

const condition = (event: string) => `<p:cond evt="${event}" delay="0"><p:tgtEl><p:sldTgt/></p:tgtEl></p:cond>`

/**
 * The id `0` is a placeholder here and in the other templates; `renumber` replaces it.
 */
const TIMELINE =
  '<p:timing><p:tnLst><p:par><p:cTn id="0" dur="indefinite" restart="never" nodeType="tmRoot"><p:childTnLst/></p:cTn></p:par></p:tnLst></p:timing>'
const MAIN_SEQUENCE =
  '<p:seq concurrent="1" nextAc="seek"><p:cTn id="0" dur="indefinite" nodeType="mainSeq"><p:childTnLst/></p:cTn>' +
  `<p:prevCondLst>${condition('onPrev')}</p:prevCondLst><p:nextCondLst>${condition('onNext')}</p:nextCondLst></p:seq>`

const clickOn = (shape: string) =>
  `<p:cond evt="onClick" delay="0"><p:tgtEl><p:spTgt spid="${shape}"/></p:tgtEl></p:cond>`
/**
 * The same click both starts the sequence and takes it onwards, so the shape is named twice.
 */
const answeringSequence = (shape: string) =>
  '<p:seq concurrent="1" nextAc="seek"><p:cTn id="0" restart="whenNotActive" fill="hold" evtFilter="cancelBubble" nodeType="interactiveSeq">' +
  `<p:stCondLst>${clickOn(shape)}</p:stCondLst><p:endSync evt="end" delay="0"><p:rtn val="all"/></p:endSync>` +
  `<p:childTnLst/></p:cTn><p:nextCondLst>${clickOn(shape)}</p:nextCondLst></p:seq>`

const timeOf = (node: EditableElement) => timeNodeOf(node) as EditableElement | undefined

/** Everything in a timeline that an animation record can stand for, by the id of its time. */
function effectsIn(node: EditableElement, found = new Map<string, EditableElement>()): Map<string, EditableElement> {
  for (const child of node.children) {
    const time = timeOf(child)
    const { id, presetClass, presetID, nodeType = '' } = time?.attributes ?? {}
    const isEffect = presetClass !== undefined || presetID !== undefined || nodeType.endsWith('Effect')
    // Media and single behaviours count by themselves, containers only when marked as effects.
    // Anything else is searched further; what lies inside a found effect is not listed.
    if (id !== undefined && (MEDIA.has(child.name) || !CONTAINERS.has(child.name) || isEffect)) found.set(id, child)
    else effectsIn(child, found)
  }
  return found
}

/**
 * A change in these fields alone is written onto the node that is there, while a change in one of
 * `KIND` calls for a new node.
 */
const TIMES = [
  'nodeType',
  'delayMs',
  'durationMs',
  'repeatCount',
  'repeatDurationMs',
  'speed',
  'autoReverse',
  'accelerate',
  'decelerate',
  'restart',
  'fill',
  'iteration',
] as const

/** What makes it another effect. */
const KIND = ['presetClass', 'presetId', 'presetSubtype', 'targetElementId', 'rotationBy', 'scaleX', 'scaleY'] as const

/**
 * Shares are counted in hundred thousandths: 0.5 becomes `50000`. Zero is treated like absence.
 */
const shareText = (value: number | undefined) => (value ? String(Math.round(value * 100_000)) : undefined)

/** How an effect as a whole runs. */
const timesOf = (animation: PptxAnimation) => ({
  nodeType: animation.nodeType,
  repeatCount:
    typeof animation.repeatCount === 'number'
      ? String(Math.round(animation.repeatCount * 1000))
      : animation.repeatCount,
  repeatDur: animation.repeatDurationMs?.toString(),
  spd: shareText(animation.speed),
  autoRev: animation.autoReverse ? '1' : undefined,
  accel: shareText(animation.accelerate),
  decel: shareText(animation.decelerate),
  restart: animation.restart,
  fill: animation.fill,
})

/**
 * A fixed interval in milliseconds wins over a share; with neither, the share of 0.1 gives 10000.
 */
const iterationXml = ({ by, intervalShare = 0.1, intervalMs, isBackwards }: PptxIteration): string =>
  tag(
    'p:iterate',
    { type: by === 'letter' ? 'lt' : 'wd', backwards: isBackwards ? 1 : undefined },
    intervalMs === undefined
      ? tag('p:tmPct', { val: Math.round(intervalShare * 100_000) })
      : tag('p:tmAbs', { val: Math.round(intervalMs) }),
  )

/** Changes the times of an effect and leaves what it does alone. */
function retime(node: EditableElement, wanted: PptxAnimation, found: PptxAnimation): void {
  const time = timeOf(node)
  if (!time || TIMES.every((field) => isEqual(found[field], wanted[field]))) return
  const { delayMs = 0, durationMs } = wanted
  // Fields that the record lacks come as `undefined`, so that an old attribute doesn't outlive
  // them.
  for (const [name, value] of Object.entries(timesOf(wanted))) time.set(name, value)
  if (!wanted.iteration) time.remove('p:iterate')
  else if (!isEqual(found.iteration, wanted.iteration)) time.put(fragment(iterationXml(wanted.iteration)))
  if (found.delayMs !== wanted.delayMs) {
    // The delay sits on the first start condition, which is made if the effect has none.
    const first = time.ensure('p:stCondLst')
    if (!first.child('p:cond')) first.insert(newElement('p:cond'))
    first.child('p:cond')!.set('delay', String(delayMs))
  }
  // Without a number on both sides there is no ratio to stretch by, so the behaviours keep their
  // durations.
  if (typeof durationMs !== 'number' || typeof found.durationMs !== 'number' || durationMs === found.durationMs) return
  // From 500 to 1000 the scale is 2, and a behaviour of 250 becomes 500. A found duration of 0
  // counts as 1 to avoid dividing by zero.
  const scale = durationMs / (found.durationMs || 1)
  for (const behaviour of time.child('p:childTnLst')?.children ?? []) {
    const own = timeOf(behaviour)
    const old = Number(own?.attributes.dur)
    // Durations of 1 are momentary switches and stay. Words such as `indefinite` give NaN, which
    // fails the comparison, so they stay too.
    if (own && old > 1) own.set('dur', String(Math.max(1, Math.round(old * scale))))
  }
}

/** What becomes of a thing after its effect, whose time has that id. */
function afterwardsXml({ color, withNextClick }: PptxAfterEffect, shape: string, id: string): string {
  // Without the next click, the start is tied to the end of the effect by its id, which `renumber`
  // later turns into the final number.
  const start = withNextClick
    ? ''
    : `<p:stCondLst>${tag('p:cond', { evt: 'end', delay: 0 }, tag('p:tn', { val: id }))}</p:stCondLst>`
  const masterRel = withNextClick ? 'nextClick' : 'sameClick'
  const time = tag('p:cTn', { id: 0, dur: 1, fill: 'hold', display: 0, masterRel, afterEffect: 1 }, start)
  const behaviour = (attribute: string) =>
    `<p:cBhvr override="childStyle">${time}<p:tgtEl>${tag('p:spTgt', { spid: shape })}</p:tgtEl><p:attrNameLst><p:attrName>${attribute}</p:attrName></p:attrNameLst></p:cBhvr>`
  // No colour means that the thing is hidden. Of a colour, the first six digits are used, so
  // `#AA5500FF` is written as `AA5500`.
  return color === undefined
    ? `<p:set>${behaviour('style.visibility')}<p:to><p:strVal val="hidden"/></p:to></p:set>`
    : `<p:animClr clrSpc="rgb" dir="cw">${behaviour('ppt_c')}<p:to>${tag('a:srgbClr', { val: color.replace('#', '').slice(0, 6) })}</p:to></p:animClr>`
}

function soundXml({ name, ...source }: PptxEffectSound, id: string, part: PartWriter): string {
  const relation = part.relateMedia(source, 'audio')
  // When the source gives no relationship, the effect is written without its sound.
  if (relation === undefined) return ''
  const begin = tag('p:cond', { evt: 'begin', delay: 0 }, tag('p:tn', { val: id }))
  return (
    `<p:audio><p:cMediaNode><p:cTn id="0" display="0" masterRel="sameClick"><p:stCondLst>${begin}</p:stCondLst><p:endCondLst>${condition('onStopAudio')}</p:endCondLst></p:cTn>` +
    `<p:tgtEl>${tag('p:sndTgt', { 'r:embed': relation, name: name ?? 'Sound' })}</p:tgtEl></p:cMediaNode></p:audio>`
  )
}

function newEffect(animation: PptxAnimation, shape: string, part: PartWriter): EditableElement {
  const { presetClass, presetId, presetSubtype, delayMs = 0, iteration, afterwards, sound } = animation
  // The prefix keeps this id apart from the numbers in the file, one of which may be the id of the
  // node being replaced. Follow-ups and sound refer to it until `renumber` resolves both together.
  const id = `new ${animation.id}`
  const also = [afterwards && afterwardsXml(afterwards, shape, id), sound && soundXml(sound, id, part)].join('')
  // The defaults are taken out before the rest is spread, so an `undefined` in `times` can't
  // overwrite them.
  const { nodeType = 'clickEffect', fill = 'hold', ...times } = timesOf(animation)
  const attributes = {
    id,
    presetID: presetId,
    presetClass,
    presetSubtype: presetSubtype ?? 0,
    fill,
    nodeType,
    ...times,
  }
  return fragment(
    `<p:par>${tag(
      'p:cTn',
      attributes,
      `<p:stCondLst><p:cond delay="${delayMs}"/></p:stCondLst>${iteration ? iterationXml(iteration) : ''}<p:childTnLst>${behavioursXml(animation, shape)}</p:childTnLst>${also && `<p:subTnLst>${also}</p:subTnLst>`}`,
    )}</p:par>`,
  )
}

/** Aims an effect at paragraphs of its text. */
function aim(node: EditableElement, range: PptxAnimation['targetParagraphs']): void {
  // Goes down to all shape targets, because every behaviour of an effect names its target
  // separately. Without a range, the narrowing to paragraphs is removed and the whole shape is
  // meant.
  if (node.name !== 'p:spTgt') for (const child of node.children) aim(child, range)
  else if (!range) node.remove('p:txEl')
  else {
    const { start, end } = range
    node.put(fragment(`<p:txEl><p:pRg st="${start}" end="${end}"/></p:txEl>`))
  }
}

const container = (delay: string, children: readonly EditableElement[], begins = false): EditableElement => {
  // The extra condition lets a step start along with the main sequence instead of waiting for a
  // click. `main` is replaced by the id of that sequence in `renumber`.
  const begin = begins ? '<p:cond evt="onBegin" delay="0"><p:tn val="main"/></p:cond>' : ''
  const node = fragment(
    `<p:par><p:cTn id="0" fill="hold"><p:stCondLst><p:cond delay="${delay}"/>${begin}</p:stCondLst><p:childTnLst/></p:cTn></p:par>`,
  )
  timeOf(node)!.child('p:childTnLst')!.setChildren(children)
  return node
}

/**
 * A record with the node that plays it. Steps are laid out from the times in the record, not from
 * those in the markup.
 */
interface Placed {
  readonly animation: PptxAnimation
  readonly node: EditableElement
}

/**
 * Durations that aren't numbers count as 0, so what follows such an effect doesn't wait for it.
 */
const lengthOf = ({ durationMs, delayMs = 0 }: PptxAnimation) =>
  (typeof durationMs === 'number' ? durationMs : 0) + (typeof delayMs === 'number' ? delayMs : 0)

/** What a sequence goes through: a step for each click, in it a part for all that begins together. */
function stepsOf(effects: readonly Placed[], delay: 'indefinite' | '0' = 'indefinite'): EditableElement[] {
  // Steps, in them parts, in them effects. A click opens a step, `afterEffect` opens a part in the
  // last step, and anything else joins the last part. The very first effect opens a step whatever
  // its type.
  const steps: Placed[][][] = []
  for (const effect of effects) {
    const { nodeType } = effect.animation
    if (nodeType === 'clickEffect' || steps.length === 0) steps.push([[effect]])
    else if (nodeType === 'afterEffect') steps.at(-1)!.push([effect])
    else steps.at(-1)!.at(-1)!.push(effect)
  }
  return steps.map((parts, index) => {
    // Parts of a step begin at the sum of those before. If a click effect of 500 ms runs with one
    // of 700 ms delayed by 200, that part lasts 900, and an effect after them gets a container
    // with the delay 900.
    let after = 0
    const inner = parts.map((together) => {
      const node = container(
        String(Math.round(after)),
        together.map(({ node: one }) => one),
      )
      after += Math.max(...together.map(({ animation }) => lengthOf(animation)))
      return node
    })
    // Only the first step can lack a click, when its first effect runs with or after the start of
    // the slide. Sequences with delay `0` are begun by their shape and don't need the extra
    // condition.
    const isOwnStart = index === 0 && parts[0]![0]!.animation.nodeType !== 'clickEffect'
    return container(delay, inner, delay === 'indefinite' && isOwnStart)
  })
}

/** Sequences that clicks on something begin, by what is clicked. */
function answeringSequences(
  effects: readonly Placed[],
  shapeIdOf: (elementId: string) => string | undefined,
): EditableElement[] {
  // The set keeps the order in which triggers first appear, and effects with the same trigger
  // share a sequence. A trigger without a shape is left out together with its effects.
  const triggers = new Set(effects.map(({ animation }) => animation.triggerTargetElementId))
  return [...triggers].flatMap((trigger) => {
    const shape = shapeIdOf(trigger!)
    if (shape === undefined) return []
    const sequence = fragment(answeringSequence(shape))
    const started = effects.filter(({ animation }) => animation.triggerTargetElementId === trigger)
    timeOf(sequence)!.child('p:childTnLst')!.setChildren(stepsOf(started, '0'))
    return [sequence]
  })
}

/** Takes away what held effects and holds none any more, which other programs take for damage. */
function dropEmptied(node: EditableElement): boolean {
  const time = timeOf(node)
  const list = time?.child('p:childTnLst')
  // Effects, media and nodes without a list of children are never taken for empty containers.
  if (!list || !CONTAINERS.has(node.name) || time?.attributes.presetClass !== undefined) return false
  // Works from the inside out: the filter first clears the children, so a container that held
  // nothing but emptied ones is found empty itself. The caller removes the node for which this
  // returns true.
  for (const child of list.children.filter(dropEmptied)) list.drop(child)
  return list.children.length === 0
}

/** Facts about places in the file, which change whenever anything does. */
const comparable = (animation: PptxAnimation) => ({
  ...animation,
  timelineIndex: undefined,
  timingPath: undefined,
})

/** Makes the timeline of a slide play these animations; effects that are there keep their behaviours. */
export function writeTiming(
  root: EditableElement,
  animations: readonly PptxAnimation[],
  elements: readonly PptxElement[],
  prefix: string,
  names: ElementNames,
  part: PartWriter,
): void {
  // Ids of animations are those of their times, so `found`, `byId`, `known` and the wanted records
  // can be matched by the same key.
  const found = readAnimations(root, part.scope, (id) => `${prefix}.${id}`)
  const isSame = isEqual(found.map(comparable), animations.map(comparable))
  const media = elements.filter((one): one is PptxMediaElement => one.type === 'media')
  // Media are checked as well, because volume, mute and loop can change on the element while the
  // animations stay equal.
  if (isSame && media.every((one) => isPlayedAs(one, found))) return
  const timing = root.child('p:timing') ?? root.insert(fragment(TIMELINE))
  const list = timeOf(timing.child('p:tnLst')!.children[0]!)!.ensure('p:childTnLst')
  // Collected before anything is removed, so that nodes can still be looked up while the sequences
  // are rebuilt.
  const known = effectsIn(timing)
  const byId = new Map(found.map((one) => [one.id, one]))
  if (!isSame) {
    const kept = new Set(animations.map(({ id }) => id))
    for (const [id, node] of known) if (!kept.has(id)) removeNode(timing, node)
    // An element without a name in `names` falls back to its own id: with the prefix `a`, `a.7`
    // gives the shape `7`.
    const shapeIdOf = (elementId = '') =>
      names.shapeIdOf(elementId) ?? (elementId.slice(prefix.length + 1) || undefined)
    const placed = (animation: PptxAnimation): Placed[] => {
      const old = byId.get(animation.id)
      const node = known.get(animation.id)
      const shape = shapeIdOf(animation.targetElementId)
      // Reusing the node keeps behaviours that the record doesn't express. It is then moved into
      // its new step by `setChildren`.
      if (old && node && KIND.every((field) => old[field] === animation[field])) {
        retime(node, animation, old)
        if (!isEqual(old.targetParagraphs, animation.targetParagraphs)) aim(node, animation.targetParagraphs)
        return [{ animation, node }]
      }
      // An effect on something without a shape can't be aimed, so it is dropped.
      if (shape === undefined) return []
      const fresh = newEffect(animation, shape, part)
      if (animation.targetParagraphs) {
        aim(fresh, animation.targetParagraphs)
        // A paragraph among others that come one by one belongs to their group, also when all of them come otherwise by now.
        const isAlike = (one: PptxAnimation) => KIND.every((field) => one[field] === animation[field])
        const lines = (all: readonly PptxAnimation[]) =>
          all.filter((one) => one.targetParagraphs && one.targetElementId === animation.targetElementId)
        // Looks first for an earlier paragraph effect of the same kind on this element. If there
        // is none but all wanted ones are of one kind now, the first earlier one gives its group.
        // Otherwise the new effect has no group.
        const twin = lines(found).find(isAlike) ?? (lines(animations).every(isAlike) ? lines(found)[0] : undefined)
        timeOf(fresh)!.set('grpId', twin && timeOf(known.get(twin.id)!)?.attributes.grpId)
      }
      return [{ animation, node: fresh }]
    }
    const effects = animations.filter(isStepEffect).flatMap(placed)
    // Of the effects that a shape triggers, only newly made ones go on. Reused nodes stay in the
    // sequences where they already are.
    const answering = animations
      .filter((one) => !isStepEffect(one) && one.triggerTargetElementId !== undefined)
      .flatMap(placed)
      .filter(({ animation, node }) => node !== known.get(animation.id))
    // The outdated node has to leave its old sequence, or the effect would play twice. In the main
    // sequence this isn't needed, as its steps are replaced as a whole.
    for (const { animation } of answering) if (known.has(animation.id)) removeNode(timing, known.get(animation.id)!)
    const isMain = (one: EditableElement) => timeOf(one)?.attributes.nodeType === 'mainSeq'
    const main = list.children.find(isMain) ?? fragment(MAIN_SEQUENCE)
    timeOf(main)!.ensure('p:childTnLst').setChildren(stepsOf(effects))
    // New sequences come before whatever else the list held, such as media players and older
    // sequences.
    const others = [...answeringSequences(answering, shapeIdOf), ...list.children.filter((one) => !isMain(one))]
    // `dropEmptied` also cleans inside the nodes that stay, so this filter changes them and isn't
    // a mere test.
    const filled = others.filter((one) => !dropEmptied(one))
    list.setChildren(effects.length > 0 ? [main, ...filled] : filled)
  }
  // After the list has been set, since players are looked for in it and appended to it. The build
  // list follows, when all targets are in place.
  for (const one of media) writePlayback(list, one, names)
  writeBuildList(timing, root)
  // Also takes away a timeline that was inserted above and stayed empty.
  if (list.children.length === 0) root.remove('p:timing')
  else renumber(timing)
}

/**
 * Searches downwards from the parent and stops at the first place where the node itself is found.
 */
function removeNode(parent: EditableElement, node: EditableElement): boolean {
  if (parent.children.includes(node)) {
    parent.drop(node)
    return true
  }
  return parent.children.some((one) => removeNode(one, node))
}

/**
 * Tells whether the timeline already plays a medium as its element says. Without a player the
 * answer is no; a volume that the element doesn't give counts as matching.
 */
function isPlayedAs({ id, volume, muted, loop }: PptxMediaElement, animations: readonly PptxAnimation[]): boolean {
  const player = animations.find((one) => one.targetElementId === id && (one.type === 'audio' || one.type === 'video'))
  if (!player) return false
  return (
    Boolean(muted) === (player.mediaMuted === true) &&
    (volume ?? player.mediaVolume) === player.mediaVolume &&
    Boolean(loop) === (player.repeatCount === 'indefinite')
  )
}

/** How loud and how often a sound or film plays. */
function writePlayback(
  list: EditableElement,
  { id, kind, volume, muted, loop }: PptxMediaElement,
  names: ElementNames,
): void {
  const shape = names.shapeIdOf(id)
  if (shape === undefined) return
  // A player belongs to the element whose shape it targets; those of other shapes are passed over.
  const isOwn = (one: EditableElement) =>
    MEDIA.has(one.name) && one.child('p:cMediaNode')?.child('p:tgtEl')?.child('p:spTgt')?.attributes.spid === shape
  let node = list.children.find(isOwn)
  if (!node) {
    node = fragment(
      `<p:${kind}><p:cMediaNode vol="80000"><p:cTn id="0" fill="hold" display="0"><p:stCondLst><p:cond delay="indefinite"/></p:stCondLst></p:cTn>` +
        `<p:tgtEl><p:spTgt spid="${shape}"/></p:tgtEl></p:cMediaNode></p:${kind}>`,
    )
    list.setChildren([...list.children, node])
  }
  const player = node.child('p:cMediaNode')!
  // A volume of 0.5 is written as 50000. If none is given, the one in the markup stays, which is
  // 80000 for a new player.
  if (volume !== undefined) player.set('vol', String(Math.round(volume * 100_000)))
  player.set('mute', muted ? '1' : undefined)
  timeOf(node)!.set('repeatCount', loop ? 'indefinite' : undefined)
}

/** The list of texts that are built must name no shape without an effect. */
function writeBuildList(timing: EditableElement, root: EditableElement): void {
  const list = timing.child('p:bldLst')
  if (!list) return
  // Shapes that something in the timeline still targets. Entries for others go, and a list that
  // would be empty goes as a whole.
  const targets = new Set<string>()
  const visit = (node: EditableElement) => {
    if (node.name === 'p:spTgt') targets.add(node.attributes.spid ?? '')
    for (const child of node.children) visit(child)
  }
  visit(root.child('p:timing')!.child('p:tnLst')!)
  const left = list.children.filter(({ attributes }) => targets.has(attributes.spid ?? ''))
  if (left.length === list.children.length) return
  if (left.length > 0) list.setChildren(left)
  else timing.remove('p:bldLst')
}

/** Times are numbered through; conditions that name one follow. */
function renumber(timing: EditableElement): void {
  const ids = new Map<string, string>()
  // References are resolved after the walk, because a condition may name a time that comes later
  // in the markup.
  const references: EditableElement[] = []
  let number = 0
  let main = '2'
  const visit = (node: EditableElement) => {
    if (node.name === 'p:cTn') {
      const next = String(++number)
      const old = node.attributes.id
      // Many new nodes share the placeholder `0`, so it can't stand for one of them and isn't
      // recorded.
      if (old !== undefined && old !== '0') ids.set(old, next)
      if (node.attributes.nodeType === 'mainSeq') main = next
      node.set('id', next)
    } else if (node.name === 'p:tn') references.push(node)
    for (const child of node.children) visit(child)
  }
  visit(timing)
  for (const one of references) {
    const { val = '' } = one.attributes
    // If a fade `new 7` became number 5, a condition that names `new 7` now says `5`. An id that
    // was not met keeps its value.
    one.set('val', val === 'main' ? main : (ids.get(val) ?? val))
  }
}
