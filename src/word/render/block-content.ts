import { type Component, inject, type InjectionKey, provide } from 'vue'

const KEY: InjectionKey<Component> = Symbol('word block content')

/** The component that draws lists of blocks, for what stands inside of them and holds blocks itself. */
export const provideBlockContent = (component: Component): void => provide(KEY, component)

export function useBlockContent(): Component {
  const component = inject(KEY, undefined)
  if (!component) throw new Error('Cells and text boxes must be drawn inside WordBlocks.')
  return component
}

const DRAWN: InjectionKey<boolean> = Symbol('text that is only drawn')

/** The text of a shape has an editor of its own. On the page nothing in it takes letters. */
export const provideDrawnText = (): void => provide(DRAWN, true)
export const isDrawnText = (): boolean => inject(DRAWN, false)
