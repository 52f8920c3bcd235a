import { type Component, defineAsyncComponent, type FunctionalComponent, h, ref } from 'vue'

type Loaded<Part extends Component> = Part | { readonly default: Part }

/**
 * A component whose code is loaded when it is first drawn. What couldn't be fetched without a connection is fetched
 * again, and drawn if it is still wanted, as soon as there is one. Gives no template refs.
 */
export function lazyPart<Part extends Component>(load: () => Promise<Loaded<Part>>): Part {
  const attempt = ref(0)
  const Loading = defineAsyncComponent(async () => {
    try {
      return (await load()) as Component
    } catch (error) {
      globalThis.addEventListener?.('online', () => attempt.value++, { once: true })
      throw error
    }
  })
  const part: FunctionalComponent = (_, { attrs, slots }) => h(Loading, { ...attrs, key: attempt.value }, slots)
  part.inheritAttrs = false
  return part as unknown as Part
}
