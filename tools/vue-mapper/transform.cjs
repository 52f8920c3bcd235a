const { createHash } = require('node:crypto')
const { mkdirSync, readFileSync, renameSync, writeFileSync } = require('node:fs')
const { dirname, join } = require('node:path')

const root = join(__dirname, '..', '..')
const cacheFolder = join(root, 'node_modules', '.cache', 'vue-mapper')

/** Changes with anything besides the component that shapes the result. */
const toolVersion = hash(
  readFileSync(__filename),
  ...['vue', 'typescript', '@vue/language-core'].map((name) =>
    readFileSync(join(root, 'node_modules', name, 'package.json')),
  ),
)

/** Gives `(fileName, content) => TransformResult` for one project's mapper options. */
exports.createProject = function createProject(configFileName, options) {
  mkdirSync(cacheFolder, { recursive: true })
  let plugin
  return (fileName, content) => {
    const cacheFile = join(cacheFolder, hash(fileName) + '.json')
    const key = hash(toolVersion, JSON.stringify(options), content)
    const cached = readCached(cacheFile, key)
    if (cached) return cached
    plugin ??= createPlugin(dirname(configFileName), options)
    const result = transform(plugin, fileName, content)
    // Written beside and renamed, so that another check never reads half a file.
    const part = `${cacheFile}.${process.pid}`
    writeFileSync(part, JSON.stringify({ key, result }))
    renameSync(part, cacheFile)
    return result
  }
}

function readCached(file, key) {
  let text
  try {
    text = readFileSync(file, 'utf8')
  } catch {
    return undefined
  }
  const entry = JSON.parse(text)
  return entry.key === key ? entry.result : undefined
}

function createPlugin(folder, options) {
  const ts = require('typescript')
  const { CompilerOptionsResolver, createVueLanguagePlugin } = require('@vue/language-core')
  const resolver = new CompilerOptionsResolver(ts, ts.sys.readFile)
  resolver.addConfig(options, folder)
  return createVueLanguagePlugin(ts, {}, resolver.build(), String)
}

function transform(plugin, fileName, content) {
  const snapshot = {
    getText: (start, end) => content.slice(start, end),
    getLength: () => content.length,
    getChangeRange: () => undefined,
  }
  const root = plugin.createVirtualCode(fileName, 'vue', snapshot)
  try {
    const script = plugin.typescript.getServiceScript(root)
    if (!script) return { text: 'export {}', extension: '.ts', diagnostics: templateErrors(root) }
    const generated = script.code.snapshot
    const text = generated.getText(0, generated.getLength())
    const mappings = segments(script.code.mappings, text, content)
    return {
      text,
      extension: script.extension,
      mappings,
      diagnosticDirectives: {
        unusedExpectDirectiveDiagnostics: [],
        directives: gaps(mappings, text.length).map(([start, end]) => [-1, 0, start, end, 0]),
      },
      diagnostics: templateErrors(root),
    }
  } finally {
    plugin.disposeVirtualCode(fileName, root)
  }
}

/** What Vue's own template parser refuses; without this, the rest of the template would go unchecked in silence. */
function templateErrors(root) {
  const template = root.ir.template
  return (template?.errors ?? []).map((error) => ({
    messageText: error.message,
    start: template.startTagEnd + (error.loc?.start.offset ?? 0),
    length: (error.loc?.end.offset ?? 0) - (error.loc?.start.offset ?? 0),
    code: 1,
  }))
}

/** Span map segments, ordered and disjoint, for all generated text whose errors concern the component. */
function segments(mappings, text, content) {
  const found = []
  for (const { sourceOffsets, generatedOffsets, lengths, data } of mappings) {
    if (!data.verification) continue
    const [start, end] = [generatedOffsets[0], generatedOffsets.at(-1) + lengths.at(-1)]
    const [from, to] = [sourceOffsets[0], sourceOffsets.at(-1) + lengths.at(-1)]
    if (end === start) continue
    const same = text.slice(start, end) === content.slice(from, to)
    // The code generator's own names aren't the author's unused variables.
    if (!same && text.startsWith('__VLS_', start)) continue
    if (sourceOffsets.length === 1) found.push([start, end - start, from, to - from, same ? 0 : 1])
    // A whole construct, such as a component with its properties: errors on it begin and end at its edges.
    else found.push([start, 1, from, to - from, 1], [end - 1, 1, from, to - from, 1])
  }
  // Where two overlap, the text of the component itself says more than the construct around it.
  found.sort((a, b) => a[0] - b[0] || a[4] - b[4] || b[1] - a[1])
  const disjoint = []
  let end = 0
  for (const segment of found) {
    if (segment[0] < end) continue
    disjoint.push(segment)
    end = segment[0] + segment[1]
  }
  return disjoint
}

/** The stretches of generated text between the segments. */
function gaps(segments, length) {
  const between = []
  let end = 0
  for (const [start, span] of segments) {
    if (start > end) between.push([end, start])
    end = start + span
  }
  if (length > end) between.push([end, length])
  return between
}

function hash(...parts) {
  const digest = createHash('sha256')
  for (const part of parts) digest.update(part).update('\0')
  return digest.digest('hex').slice(0, 32)
}
