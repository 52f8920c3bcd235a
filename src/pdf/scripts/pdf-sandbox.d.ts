declare module 'pdfjs-dist/legacy/build/pdf.sandbox.min.mjs' {
  export interface Sandbox {
    create(data: object): void
    dispatchEvent(event: { readonly id: string; readonly name: string }): void
    nukeSandbox(): void
  }
  /** Runs the scripts of a document in an interpreter of its own. It wants a window, and tells changes by its events. */
  export function QuickJSSandbox(wasmUrl: string): Promise<Sandbox>
}
