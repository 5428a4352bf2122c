/**
 * What Bitbucket can be asked, and what its answers mean. Each read of this folder is a route and its pure reader, side
 * by side; it sends nothing and doesn't know who asks. The two clients choose reads, send them and shape what was found.
 */
export interface BitbucketRead<Value> {
  /** The route, which begins with a slash and lies below the base of the REST API. */
  route: string
  read: (answer: unknown) => Value
}

export const readAt = <Answer, Value>(route: string, read: (answer: Answer) => Value): BitbucketRead<Value> => ({
  route,
  read: (answer) => read(answer as Answer),
})
