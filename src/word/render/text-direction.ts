import { inject, type InjectionKey, provide } from 'vue'
import type { Declarations } from './declarations'

const KEY: InjectionKey<() => boolean> = Symbol('vertical text')

/** Says that lines run down what is drawn inside, the first one at the right. */
export const provideVerticalText = (isVertical: () => boolean): void => provide(KEY, isVertical)
export const useVerticalText = (): (() => boolean) => inject(KEY, () => false)

const TURNED: Readonly<Record<string, string>> = { top: 'right', right: 'bottom', bottom: 'left', left: 'top' }

/** Declarations for lines that run to the right, for such that run down: each side becomes the next one. */
export const turnedDeclarations = (declarations: Declarations): Declarations =>
  Object.fromEntries(
    Object.entries(declarations).map(([name, value]) => {
      const size = { width: 'height', height: 'width' }[name]
      return [
        size ??
          name.replace(/^(margin-|padding-|border-|)(top|right|bottom|left)\b/, (_, kind, side) => kind + TURNED[side]),
        value,
      ]
    }),
  )
