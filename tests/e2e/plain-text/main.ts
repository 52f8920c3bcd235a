import { startWorkspace } from '../../../src/app/start'

// The workspace with one small editor in place of the suite's, so that its own behaviour is tested alone.
startWorkspace('#app', { loaders: { text: async () => [(await import('./plain-text-format')).plainTextFormat] } })
