/** Remembers when data last arrived from any server: proof that the network works, whatever one server does. */
let arrivedAt = Number.NEGATIVE_INFINITY

/** Whether any data has arrived since this time, as `performance.now()` counts. */
export function hasArrivedSince(time: number): boolean {
  return arrivedAt >= time
}

export function noteArrival(): void {
  arrivedAt = performance.now()
}
