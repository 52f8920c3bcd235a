import { type Component, inject, type InjectionKey, provide } from 'vue'

const KEY: InjectionKey<Component> = Symbol('word block content')

/** The component that draws lists of blocks, for what stands inside of them and holds blocks itself. */
export const provideBlockContent = (component: Component): void => provide(KEY, component)

export function useBlockContent(): Component {
  const component = inject(KEY, undefined)
  if (!component) throw new Error('Cells and text boxes must be drawn inside WordBlocks.')
  return component
}
