import {
  type ComponentInternalInstance,
  getCurrentInstance,
  h,
  handleError,
  onBeforeUnmount,
  onMounted,
  render,
  type Ref,
  ref,
  type VNode,
} from 'vue'

interface Instance extends ComponentInternalInstance {
  readonly provides: Record<string | symbol, unknown>
  readonly scope: { stop(): void }
}
type Host = HTMLElement & { _vnode?: VNode | null }

/** How Vue calls updates of the page, while developing and in the built page. */
const DRAWING = /component update|scheduler flush|runtime-1[45]$/
/** A second failure so soon would come from the content itself. */
const PAUSE = 1000
let pageRoots = 0

/**
 * Draws pages into an element that the component leaves empty. When drawing fails, because something else changed the
 * elements, they are thrown away and drawn anew from what the pages hold. Answers how often that was.
 */
export function useLastingPages(
  host: () => HTMLElement | undefined,
  draw: () => readonly VNode[],
): Readonly<Ref<number>> {
  const owner = getCurrentInstance() as Instance
  const renewals = ref(0)
  let retire = () => {}
  let lastFailure = -Infinity

  function begin(element: Host) {
    let isLive = true
    /** They are thrown away as soon as the update is over: what else fails in it doesn't matter. */
    let isLost = false
    const Pages = () => draw()
    const pages = h(Pages)
    const { appContext, provides } = owner
    const errorHandler = (error: unknown, _: unknown, info: string) => {
      if (!isLive || (isLost && DRAWING.test(info))) return
      const now = performance.now()
      if (!DRAWING.test(info) || now - lastFailure <= PAUSE) return handleError(error, owner, 14)
      isLost = true
      lastFailure = now
      console.warn('The pages are drawn anew.', error)
      // Not within the update that failed.
      queueMicrotask(() => isLive && renew(element))
    }
    // Drawn by themselves, pages count their ids from 1: those of two documents would be the same.
    const config = Object.create(appContext.config, {
      errorHandler: { value: errorHandler },
      idPrefix: { value: `pages${++pageRoots}` },
    })
    pages.appContext = { ...appContext, provides, config }
    retire = () => {
      isLive = false
      try {
        render(null, element)
      } catch {
        // What is broken can't be taken apart in order either.
      }
      stop(pages)
      element._vnode = null
      element.replaceChildren()
    }
    render(pages, element)
  }

  function renew(element: Host) {
    retire()
    begin(element)
    renewals.value++
  }

  onMounted(() => begin(host()!))
  onBeforeUnmount(() => retire())
  return renewals
}

/** Ends everything that elements would still do when their content changes. */
function stop(node: VNode | null | undefined): void {
  const instance = node?.component as Instance | null | undefined
  instance?.scope.stop()
  if (instance) stop(instance.subTree)
  if (Array.isArray(node?.children)) for (const child of node.children) stop(child as VNode)
}
