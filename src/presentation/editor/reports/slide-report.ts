import type { PptxAnimation, PptxSlide, PptxTransition } from '../../model'

/** What more than letters and lines has to be drawn for. */
const LOOKED_AT = new Set(['chart', 'media', 'image', 'diagram', 'object', 'control', 'contentPart'])
/** They tell of something that is missing or stands in for another. */
const MARKS = [
  'resource-missing',
  'resource-unsupported-format',
  'poster-missing',
  'chart-fallback',
  'diagram-node-count',
  'fill-image-missing',
  'object-path',
  'control-path',
  'content-path',
]
  .map((name) => `[data-${name}]`)
  .join()
/** Said in the heading of an element already, or of no interest by themselves. */
const UNSAID = new Set(['elementType', 'elementName', 'placeholderType', 'placeholderIdx'])

export const isInspectable = (element: HTMLElement): boolean =>
  LOOKED_AT.has(element.dataset.elementType ?? '') || element.matches(MARKS) || element.querySelector(MARKS) !== null

/** How the parts of a drawn slide came out that need more than text and shapes, as plain text. */
export function inspectionText(slide: HTMLElement): string {
  const { slideName, slideId = 'current', slideLoadError, slideRenderError, slideRenderErrorMessage } = slide.dataset
  const elements = Array.from(slide.querySelectorAll<HTMLElement>('[data-element-type]')).filter(isInspectable)
  return [
    `Slide: ${slideName || slideId}`,
    `Inspectable elements: ${elements.length}`,
    ...(slideLoadError || slideRenderError ? [`Render error: ${slideRenderErrorMessage || 'unknown'}`] : []),
    ...elements.flatMap(({ dataset }, index) => {
      const { elementType, elementName } = dataset
      const facts = Object.entries(dataset).filter(([name, value]) => value && !UNSAID.has(name))
      return [
        '',
        `${index + 1}. ${[elementType, elementName].filter(Boolean).join(' · ')}`,
        ...(facts.length ? facts.map(([name, value]) => `   ${name}: ${value}`) : ['   no inspect metadata']),
      ]
    }),
  ].join('\n')
}

const isSaid = (value: unknown) =>
  value !== undefined && value !== null && value !== '' && value !== 0 && value !== false

function animationLine(animation: PptxAnimation, index: number): string {
  const { type, attributes, timingAttributes, children = [], effect, durationMs, delayMs, autoReverse } = animation
  const { targetElementId, presetClass, presetId, presetSubtype, transition, restart, fill, nodeType } = animation
  const said = {
    target: targetElementId,
    class: presetClass,
    preset: presetId,
    subtype: presetSubtype,
    attrs: attributes && JSON.stringify(attributes),
    timing: timingAttributes && JSON.stringify(timingAttributes),
    children: children.length ? JSON.stringify(children) : undefined,
    effect,
    transition,
    duration: durationMs === undefined ? undefined : `${durationMs}ms`,
    delay: delayMs === undefined ? undefined : `${delayMs}ms`,
    restart,
    fill,
    node: nodeType,
    repeat: animation.repeatCount,
    autoReverse: autoReverse === undefined ? undefined : String(autoReverse),
  }
  const facts = Object.entries(said).flatMap(([name, value]) => (isSaid(value) ? [`${name}=${value}`] : []))
  return `- ${[`#${index + 1}`, ...(type ? [type] : []), ...facts].join('; ')}`
}

const transitionLines = (transition: PptxTransition = {}) => {
  const facts = Object.entries(transition).filter(([, value]) => isSaid(value))
  const lines = facts.map(([name, value]) => `- ${name}: ${typeof value === 'object' ? JSON.stringify(value) : value}`)
  return lines.length ? lines : ['- none']
}

/** The transition and the animations of a slide as the file has them; nothing for a slide without any. */
export function effectsText({ id, name, transition, animations = [] }: PptxSlide): string | undefined {
  if (!transition && !animations.length) return undefined
  return [
    `Slide: ${name || id}`,
    '',
    'Transition:',
    ...transitionLines(transition),
    '',
    `Animations: ${animations.length}`,
    ...animations.map(animationLine),
  ].join('\n')
}
