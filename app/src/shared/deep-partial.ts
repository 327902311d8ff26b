/**
 * Makes all members of a record optional, at any depth. Lists are only replaced as a whole, so their items
 * stay complete.
 */
export type DeepPartial<T> = T extends readonly unknown[]
  ? T
  : T extends object
    ? { [K in keyof T]?: DeepPartial<T[K]> }
    : T
