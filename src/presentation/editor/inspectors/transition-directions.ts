import { type PptxTransition, transitionDirections } from '../../model'

/** The ways in which a transition can go, by its type; the first is what it does when the file names none. */
export function directionsOf(type: string | undefined): readonly string[] {
  if (type === 'split') return ['out-horz', 'in-horz', 'out-vert', 'in-vert']
  return type === 'wheel' ? ['4', '1', '2', '3', '8'] : transitionDirections(type)
}

/** Two of the file's attributes are one choice for people. */
export function directionOf({ type, direction, effectAttributes = {} }: PptxTransition): string {
  const [usual = ''] = directionsOf(type)
  if (type === 'wheel') return effectAttributes.spokes ?? usual
  if (type === 'split') return `${direction ?? 'out'}-${effectAttributes.orient ?? 'horz'}`
  return direction ?? usual
}

export function withDirection(transition: PptxTransition, choice: string): PptxTransition {
  const { effectAttributes, direction: _, ...rest } = transition
  if (rest.type === 'wheel') return { ...rest, effectAttributes: { ...effectAttributes, spokes: choice } }
  if (rest.type !== 'split')
    return { ...rest, direction: choice, effectAttributes: { ...effectAttributes, dir: choice } }
  const [dir, orient] = choice.split('-') as [string, string]
  return { ...rest, direction: dir, effectAttributes: { ...effectAttributes, dir, orient } }
}
