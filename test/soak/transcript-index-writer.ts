import { openTestSearch } from '#backend/storage/search/testing/test-search.ts'

/** A back end that indexes the conversations of a folder until somebody kills it. */
const { search } = openTestSearch({ folder: process.argv[2] })
await search.opened()
console.log('indexing')
setInterval(() => {}, 1000)
