/** The clipboard of a machine without a screen: what one event puts there, the next one finds. */
export function onlyTransfer() {
  let formats = new Map<string, string>()
  const page = globalThis as { document?: unknown; DOMParser?: unknown }
  // Nothing else has the keyboard, nobody closes the page, and no letters are drawn that could be measured.
  page.document ??= {
    activeElement: { closest: () => null },
    addEventListener() {},
    removeEventListener() {},
    createElement: () => ({ getContext: () => null }),
  }
  page.DOMParser ??= class {
    constructor() {
      throw new Error('the editor doesn’t know its own copy, and pastes it as a page of the web')
    }
  }
  const data = {
    setData: (type: string, text: string) => void formats.set(type, text),
    getData: (type: string) => formats.get(type) ?? '',
    files: [],
    items: [],
  }
  return {
    data: data as unknown as DataTransfer,
    clear: () => void (formats = new Map()),
    event: () => ({ defaultPrevented: false, preventDefault() {}, clipboardData: data }) as unknown as ClipboardEvent,
  }
}
