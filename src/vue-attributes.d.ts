import 'vue'

declare module 'vue' {
  /**
   * Attributes that any component takes without declaring them: they fall through to its root element.
   * A component that declares one itself keeps its own type.
   */
  interface ComponentCustomProps {
    id?: unknown
    title?: unknown
    role?: unknown
    tabindex?: unknown
    lang?: unknown
    dir?: unknown
    inert?: unknown
    [name: `aria-${string}`]: unknown
  }
}

declare module '@vue/runtime-dom' {
  interface AriaAttributes {
    'aria-description'?: string
  }
}
