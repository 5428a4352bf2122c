import { createLockedRequestLanes, createRequestLanes, laneSizes, type RequestLanes } from './request-lanes.ts'

/** The lanes that all windows of one back end share. Browsers offer locks to pages from a safe origin alone. */
export const createPageLanes = (backEnd: string): RequestLanes =>
  isSecureContext ? createLockedRequestLanes(navigator.locks, laneSizes, backEnd) : createRequestLanes(laneSizes)
