import { createApp } from 'vue'
import WorkspaceRoot from './workspace/WorkspaceRoot.vue'

createApp(WorkspaceRoot).mount('#app')
