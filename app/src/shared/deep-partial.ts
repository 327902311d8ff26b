/** Some members of a record, at any depth. Lists are replaced whole, so they are not optional inside. */
export type DeepPartial<T> = T extends readonly unknown[]
  ? T
  : T extends object
    ? { [K in keyof T]?: DeepPartial<T[K]> }
    : T
