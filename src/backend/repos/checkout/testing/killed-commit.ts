import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'

/** Commits what is staged in a checkout. Its hook ends us. */
const [path = ''] = process.argv.slice(2)
const { library } = createTestLibrary()
await library.checkouts.withOwnIndex(path, ({ env, onSpawn }) =>
  library.forRepo(path).operations.commit('Kept', {}, { env: { ...env, ORVANE_PID: `${process.pid}` }, onSpawn }),
)
