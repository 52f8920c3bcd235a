import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { root } from './root.mjs'

/**
 * Runs `work` while nobody else on this checkout holds the lock `name`. The lock is a folder;
 * one left behind by a process that no longer runs is taken over.
 */
export async function withLock(name, work) {
  const folder = join(root, 'node_modules/.cache/locks', name)
  const ownerFile = join(folder, 'pid')
  await mkdir(join(folder, '..'), { recursive: true })
  let announced = false
  while (!(await take(folder, ownerFile))) {
    if (!announced) console.error(`Waiting for another run of "${name}"…`)
    announced = true
    await sleep(200)
  }
  // Away in one step: an emptied folder could be taken by the next before it is gone.
  const release = async () => {
    const old = `${folder}.${process.pid}.done`
    await rename(folder, old)
    await rm(old, { recursive: true, force: true })
  }
  for (const signal of ['SIGINT', 'SIGTERM']) process.once(signal, () => release().finally(() => process.exit(130)))
  try {
    return await work()
  } finally {
    await release()
  }
}

/** The folder appears with its owner's id in it, by renaming: nothing replaces a folder that isn't empty. */
async function take(folder, ownerFile) {
  const mine = `${folder}.${process.pid}`
  await mkdir(mine, { recursive: true })
  await writeFile(join(mine, 'pid'), String(process.pid))
  try {
    await rename(mine, folder)
    return true
  } catch (error) {
    await rm(mine, { recursive: true, force: true })
    if (!['EEXIST', 'ENOTEMPTY', 'EPERM'].includes(error.code)) throw error
    const owner = Number(await readFile(ownerFile, 'utf8').catch(() => NaN))
    if (owner && !isRunning(owner)) await rm(folder, { recursive: true, force: true })
    return false
  }
}

function isRunning(pid) {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return error.code === 'EPERM'
  }
}
