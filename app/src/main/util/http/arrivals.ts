/** Remembers when data last arrived from any server: proof that the network works, whatever one server does. */
let arrivedAt = Number.NEGATIVE_INFINITY
/** When the request was sent that was answered last. */
let answeredFrom = Number.NEGATIVE_INFINITY

/** Whether any data has arrived since this time, as `performance.now()` counts. */
export function hasArrivedSince(time: number): boolean {
  return arrivedAt >= time
}

export function noteArrival(): void {
  arrivedAt = performance.now()
}

/**
 * Whether any request that was sent since this time has been answered. Says more than `hasArrivedSince`: a busy computer
 * reads data a while after the network has gone.
 */
export function wasAnsweredSince(time: number): boolean {
  return answeredFrom >= time
}

export function noteAnswer(sentAt: number): void {
  answeredFrom = sentAt
  noteArrival()
}
