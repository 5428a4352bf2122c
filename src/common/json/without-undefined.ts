type Present<Record> = { [Member in keyof Record]: Exclude<Record[Member], undefined> }

/** Leaves out members that are there without a value, so that a spread overwrites nothing with them. */
export const withoutUndefined = <Record extends object>(record: Record): Present<Record> =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as Present<Record>
