/*
 * Reads a slide's transition into the model: effect, timing and sound. The element is looked for
 * first, directly under the root or inside alternate content; its attributes give the timing, and
 * its children give effect and sound. What the effect contains is copied by the same recursive
 * reader that turns timing markup into nodes.
 */
import type { PptxTimingNode, PptxTransition } from '@/presentation/model'
import { childOf, chosenBranch, defined, flagOf, isOn, numberOf, type XmlElement } from '../xml/element'
import type { SourcePart } from './source-part'

/** An element of the timing markup as it is, with our names. */
export function timingNode({ name, attributes, children, text }: XmlElement): PptxTimingNode {
  // Recurses through the children, so nesting and order are kept.
  return {
    name,
    ...(Object.keys(attributes).length > 0 && { attributes }),
    ...(children.length > 0 && { children: children.map(timingNode) }),
    ...(text.trim() && { text: text.trim() }),
  }
}

/** The transition element of a part, inside the branch that we understand. */
export function transitionElementOf(root: XmlElement): XmlElement | undefined {
  for (const child of root.children) {
    if (child.name === 'p:transition') return child
    if (child.name !== 'mc:AlternateContent') continue
    const found = childOf(chosenBranch(child), 'p:transition')
    // Alternate content whose chosen branch has no transition doesn't end the search, so a later
    // sibling can still supply one.
    if (found) return found
  }
  return undefined
}

export function readTransition(root: XmlElement, part: SourcePart): PptxTransition | undefined {
  const element = transitionElementOf(root)
  if (!element) return undefined
  const { spd, advClick, advTm, 'p14:dur': duration } = element.attributes
  // The effect is the first child that is neither sound nor an extension list; without one, timing
  // and sound are still reported.
  const effect = element.children.find(({ name }) => name !== 'p:sndAc' && !name.endsWith(':extLst'))
  const { dir, thruBlk } = effect?.attributes ?? {}
  const sound = childOf(element, 'p:sndAc')
  const start = childOf(sound, 'p:stSnd')
  const file = childOf(start, 'p:snd')?.attributes
  const relationship = part.relationships.get(file?.['r:embed'] ?? '')
  // Drops the namespace prefix: p14:prstTrans becomes prstTrans, and a name without a colon stays
  // whole because -1 + 1 is 0.
  const local = effect?.name.slice(effect.name.indexOf(':') + 1)
  const children = effect?.children.map(timingNode)
  return defined({
    // The newest transitions share one element and differ in an attribute.
    type: local === 'prstTrans' ? effect!.attributes.prst : local,
    speed: spd,
    durationMs: numberOf(duration),
    direction: dir,
    throughBlack: isOn(thruBlk) || undefined,
    effectAttributes: effect && Object.keys(effect.attributes).length > 0 ? effect.attributes : undefined,
    effectChildren: children?.length ? children : undefined,
    advanceOnClick: flagOf(advClick) === false ? false : undefined,
    advanceAfterMs: numberOf(advTm),
    soundRelId: file?.['r:embed'],
    soundTarget: relationship?.partPath ?? relationship?.target,
    soundSourcePath: file ? part.path : undefined,
    soundTargetMode: relationship?.isExternal ? 'External' : undefined,
    soundName: file?.name,
    soundLoop: isOn(start?.attributes.loop) || undefined,
    stopPreviousSound: childOf(sound, 'p:endSnd') ? true : undefined,
  })
}
