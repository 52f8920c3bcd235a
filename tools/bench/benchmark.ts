/**
 * A file `*.bench.ts` in the source exports `benchmarks`, and `npm run bench` finds it. It runs in Node; one named
 * `*.page.bench.ts` runs in Chromium.
 */
export type Benchmarks = Readonly<Record<string, Benchmark>>

/** Prepares, which isn't timed, and gives the work that is: one function, or several by name to compare them. */
export type Benchmark = () => Work | Promise<Work>

export type Work = Run | Readonly<Record<string, Run>>

/** Called many times. What it returns is awaited. */
export type Run = () => unknown

/**
 * A file `tests/e2e/*.bench.ts` drives the built page instead. Each of its benchmarks is called several times with a new
 * browser profile and gives figures by name: milliseconds, or bytes.
 */
export type PageBenchmarks = Readonly<Record<string, PageBenchmark>>

export type PageBenchmark = (
  context: import('playwright').BrowserContext,
  url: string,
) => Promise<Readonly<Record<string, { readonly milliseconds: number } | { readonly bytes: number }>>>
