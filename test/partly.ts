/** Any part of T, as deep as a test needs it. Types still have to be right; only fields may be missing. */
export type Partly<T> = T extends (...args: infer Args) => infer Result
  ? (...args: Args) => Partly<Result>
  : T extends Promise<infer Value>
    ? Promise<Partly<Value>>
    : T extends Node
      ? T
      : T extends readonly (infer Item)[]
        ? readonly Partly<Item>[]
        : T extends object
          ? { [Key in keyof T]?: Partly<T[Key]> }
          : T

/** Passes off a part as the whole. What the tested code doesn't use can be left out. */
export function partly<T>(part: Partly<NoInfer<T>>): T
export function partly(part: unknown): unknown {
  return part
}
