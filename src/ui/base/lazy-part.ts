import { type Component, defineAsyncComponent, type FunctionalComponent, h, ref } from 'vue'

type Loaded<Part extends Component> = Part | { readonly default: Part }

/** Devices don't notice every line that fails: how long to wait before trying it again, in milliseconds. */
const FIRST_PAUSE = 3000
const LONGEST_PAUSE = 60_000

/**
 * A component whose code is loaded when it is first drawn. What couldn't be fetched without a connection is fetched
 * again, and drawn if it is still wanted, as soon as there is one: by `fetchAgain`, where `load` does more than that.
 * Gives no template refs.
 */
export function lazyPart<Part extends Component>(
  load: () => Promise<Loaded<Part>>,
  fetchAgain: () => Promise<unknown> = load,
): Part {
  const attempt = ref(0)
  const Loading = defineAsyncComponent(async () => {
    try {
      return (await load()) as Component
    } catch (error) {
      void connectionFor(fetchAgain).then(() => attempt.value++)
      throw error
    }
  })
  const part: FunctionalComponent = (_, { attrs, slots }) => h(Loading, { ...attrs, key: attempt.value }, slots)
  part.inheritAttrs = false
  return part as unknown as Part
}

/** Resolves once `fetch` succeeds. Its failures are known by then, and not told again. */
async function connectionFor(fetch: () => Promise<unknown>): Promise<void> {
  for (let pause = FIRST_PAUSE; ; pause = Math.min(2 * pause, LONGEST_PAUSE)) {
    await pauseOrConnection(pause)
    try {
      return void (await fetch())
    } catch {
      // The next attempt comes later.
    }
  }
}

function pauseOrConnection(pause: number): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer)
      globalThis.removeEventListener?.('online', end)
      resolve()
    }
    const timer = setTimeout(end, pause)
    globalThis.addEventListener?.('online', end)
  })
}
