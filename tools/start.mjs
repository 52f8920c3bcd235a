// npm start: installs, builds and serves the page. Further options go to the server, such as --port 8080 or --host.
import { run, runTool } from './run.mjs'

const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm'

process.exitCode =
  (await run(npm, ['install', '--include=dev', '--no-audit', '--no-fund', '--loglevel=error'])) ||
  (await runTool('vite', 'build')) ||
  (await runTool('vite', 'preview', ...process.argv.slice(2)))
