import type { PptxParagraphStyle, PptxRunStyle } from '@/presentation/model'
import { cached, type Scope } from '../read/scope'
import { childOf, type XmlElement } from '../xml/element'
import { readParagraphStyle } from './paragraph-style'
import { readRunStyle } from './run-style'

/** What a paragraph of some level inherits. */
export interface TextLevel {
  readonly paragraph: PptxParagraphStyle
  readonly run: PptxRunStyle
}

/** Levels are worked out when a paragraph needs them. */
export interface TextCascade {
  level(level: number): TextLevel
}

const EMPTY: TextLevel = { paragraph: {}, run: { fontSize: 18 } }

function applyList(below: TextLevel, list: XmlElement, level: number, scope: Scope): TextLevel {
  let { paragraph, run } = below
  for (const name of ['a:defPPr', `a:lvl${level + 1}pPr`]) {
    const properties = childOf(list, name)
    if (!properties) continue
    paragraph = readParagraphStyle(properties, paragraph, scope)
    run = readRunStyle(childOf(properties, 'a:defRPr'), run, scope)
  }
  return { paragraph, run }
}

/** The styles of a list put over those below it. Equal lists over equal styles are one cascade. */
export function cascadeOver(below: TextCascade | undefined, list: XmlElement | undefined, scope: Scope): TextCascade {
  if (below && (!list || list.children.length === 0)) return below
  const make = (): TextCascade => {
    const levels: (TextLevel | undefined)[] = []
    return {
      level(level) {
        const base = below?.level(level) ?? EMPTY
        return (levels[level] ??= list ? applyList(base, list, level, scope) : base)
      },
    }
  }
  // What stands on the slide itself isn't worth keeping.
  if (scope.part.source === undefined || !isTemplateList(list, scope)) return make()
  const over = cached(scope.inheritance, below ?? EMPTY, () => new Map<unknown, TextCascade>())
  let found = over.get(list)
  if (!found) over.set(list, (found = make()))
  return found
}

const isTemplateList = (list: XmlElement | undefined, { inheritance }: Scope) =>
  list === undefined ||
  list === inheritance.defaultTextStyle ||
  inheritance.textStyles?.children.includes(list) === true ||
  inheritance.templates.some(({ placeholders }) =>
    placeholders.some(({ shape }) => list.start >= shape.start && list.end <= shape.end),
  )

/** The same cascade with other run styles at its base, such as those that a shape's style gives. */
export function withRunStyle(below: TextCascade, change: (run: PptxRunStyle) => PptxRunStyle): TextCascade {
  const levels: (TextLevel | undefined)[] = []
  return {
    level(level) {
      if (!levels[level]) {
        const { paragraph, run } = below.level(level)
        levels[level] = { paragraph, run: change(run) }
      }
      return levels[level]!
    },
  }
}
