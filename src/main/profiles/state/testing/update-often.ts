import { updateJsonFileLocked } from '../locked-file.ts'

/**
 * Adds profiles to the state file, one update each, and prints the id of each one that was confirmed. After `hangAfter`
 * updates it stops for good while it holds the lock.
 */
const [root = '', writer = '', count = '', hangAfter = ''] = process.argv.slice(2)

for (let at = 0; at < Number(count); at++) {
  const id = `${writer}${String(at).padStart(9, '0')}`
  const profile = {
    id,
    name: id,
    color: null,
    tint: false,
    folderName: id,
    copiedFrom: null,
    createdAt: 1,
    lastUsedAt: 1,
  }
  await updateJsonFileLocked(
    root,
    (state) => {
      if (String(at) === hangAfter) {
        console.log('holding')
        Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0)
      }
      return { ...state, profiles: [...state.profiles, profile] }
    },
    { onSetAside: (copy) => console.log(`set aside ${copy}`) },
  )
  console.log(id)
}
