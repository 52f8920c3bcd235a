// Speaks TypeScript's content mapper protocol over standard input and output: JSON-RPC with Content-Length headers.
// Its schema is node_modules/typescript7/schemas/contentmapper.schema.json.
const { createProject } = require('./transform.cjs')

/**
 * Holds each open project's transform function under the handle that the compiler chose, from
 * `openProject` until `closeProject`.
 */
const projects = new Map()

const methods = {
  initialize: () => ({ positionEncoding: 'utf-16', diagnosticSource: 'vue' }),
  openProject({ projectHandle, configFileName, options }) {
    projects.set(projectHandle, createProject(configFileName, options ?? {}))
    return {}
  },
  closeProject({ projectHandle }) {
    projects.delete(projectHandle)
    return null
  },
  transform: ({ projectHandle, fileName, content }) => projects.get(projectHandle)(fileName, content),
}

function answer({ id, method, params }) {
  // A message without an id is a notification, which JSON-RPC leaves unanswered; its method isn't
  // run either.
  if (id === undefined) return
  let reply
  try {
    // Own properties only, so that an inherited name such as `toString` isn't taken for a method.
    // The code means "method not found"; errors without a code of their own are sent as -32603,
    // "internal error".
    if (!Object.hasOwn(methods, method)) throw Object.assign(new Error(`Unknown method ${method}`), { code: -32601 })
    reply = { jsonrpc: '2.0', id, result: methods[method](params) }
  } catch (error) {
    reply = { jsonrpc: '2.0', id, error: { code: error.code ?? -32603, message: String(error.stack ?? error) } }
  }
  // The header counts bytes, not characters: "é" is two in UTF-8.
  const body = Buffer.from(JSON.stringify(reply))
  process.stdout.write(`Content-Length: ${body.length}\r\n\r\n`)
  process.stdout.write(body)
}

/**
 * A chunk may end inside a message or carry several. Whole messages are answered in turn, and the
 * rest waits here for the next chunk.
 */
let buffered = Buffer.alloc(0)
process.stdin.on('data', (chunk) => {
  buffered = buffered.length ? Buffer.concat([buffered, chunk]) : chunk
  for (;;) {
    const headerEnd = buffered.indexOf('\r\n\r\n')
    if (headerEnd < 0) return
    const length = Number(/content-length: *(\d+)/i.exec(buffered.toString('latin1', 0, headerEnd))?.[1])
    const bodyStart = headerEnd + 4
    if (buffered.length < bodyStart + length) return
    const message = JSON.parse(buffered.toString('utf8', bodyStart, bodyStart + length))
    buffered = buffered.subarray(bodyStart + length)
    answer(message)
  }
})
process.stdin.on('end', () => process.exit(0))
