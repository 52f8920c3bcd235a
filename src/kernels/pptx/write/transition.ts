/*
 * Replaces a slide's transition markup when what can be read from it differs from what is wanted.
 * The old element goes first, with any choice around it; then effect, sound and timing attributes
 * are joined as strings and parsed into one fragment. Markup that needs a newer namespace is
 * wrapped in a choice with a plain fallback.
 */
import { tag } from '@/ooxml'
import { isEqual } from '@/schema'
import { type PptxTransition, TRANSITION_NAMES } from '@/presentation/model'
import { readTransition, transitionElementOf } from '../read/transition'
import { type EditableElement, fragment } from '../xml/editable'
import type { PartWriter } from './part-writer'

const namespaceOf = (type: string) =>
  Object.entries(TRANSITION_NAMES).find(([, names]) => (names as readonly string[]).includes(type))?.[0]

function effectXml({
  type,
  effectAttributes,
  direction,
  throughBlack,
}: PptxTransition): readonly [markup: string, needs?: string] {
  // Without a type the effect is empty, but the caller still writes the transition element for its
  // speed, advance and sound.
  if (!type) return ['']
  const attributes = {
    ...effectAttributes,
    ...(direction && { dir: direction }),
    ...(throughBlack && { thruBlk: '1' }),
  }
  const prefix = namespaceOf(type) ?? 'p'
  // These effects share one element, so the type goes into `prst` instead of the element name.
  if (prefix === 'p15') return [tag('p15:prstTrans', { ...attributes, prst: type }), prefix]
  const markup = tag(`${prefix}:${type}`, attributes)
  return prefix === 'p' ? [markup] : [markup, prefix]
}

/** Makes a slide come in by this transition. */
export function writeTransition(root: EditableElement, wanted: PptxTransition | undefined, part: PartWriter): void {
  if (isEqual(readTransition(root, part.scope.part), wanted)) return
  const old = transitionElementOf(root) as EditableElement | undefined
  // The old element is a direct child, or sits two levels down in a branch of a choice. Dropping
  // the direct child removes all branches together, so no outdated fallback stays behind.
  const holder = root.children.find(
    (one) => one === old || one.children.some(({ children }) => children.includes(old!)),
  )
  if (holder) root.drop(holder)
  if (!wanted) return
  const {
    speed,
    durationMs,
    advanceOnClick,
    advanceAfterMs,
    soundTarget,
    soundRelId,
    soundName,
    soundLoop,
    stopPreviousSound,
  } = wanted
  const [effect, needs] = effectXml(wanted)
  const sound = soundTarget
    ? part.relateMedia(soundTarget.startsWith('data:') ? { src: soundTarget } : { mediaPath: soundTarget }, 'audio')
    : soundRelId
  const played = stopPreviousSound
    ? '<p:sndAc><p:endSnd/></p:sndAc>'
    : sound
      ? `<p:sndAc>${tag('p:stSnd', { loop: soundLoop }, tag('p:snd', { 'r:embed': sound, name: soundName ?? 'Sound' }))}</p:sndAc>`
      : ''
  const common = { spd: speed, advClick: advanceOnClick === false ? 0 : undefined, advTm: advanceAfterMs }
  const plain = (content: string) => tag('p:transition', common, content + played)
  if (!needs && durationMs === undefined) {
    root.insert(fragment(plain(effect)))
    return
  }
  // A `p` effect lasting 700 ms requires `p14` for its duration, and its fallback keeps the effect
  // without `p14:dur`. An effect that itself needs a namespace falls back to a fade.
  const newer = tag('p:transition', { ...common, 'p14:dur': durationMs }, effect + played)
  const choice = fragment(
    `<mc:AlternateContent><mc:Choice Requires="${needs ?? 'p14'}">${newer}</mc:Choice>` +
      `<mc:Fallback>${plain(needs ? '<p:fade/>' : effect)}</mc:Fallback></mc:AlternateContent>`,
  )
  // A choice stands where its content would.
  const at = root.children.findIndex(
    ({ name }) => name === 'p:timing' || name === 'p:extLst' || name === 'p:hf' || name === 'p:txStyles',
  )
  root.setChildren(root.children.toSpliced(at < 0 ? root.children.length : at, 0, choice))
}
