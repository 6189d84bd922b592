import * as z from 'zod/mini'

/** A shape for each field. */
export type Shapes<Value> = { readonly [Name in keyof Value]-?: z.ZodMiniType<Value[Name]> }

/**
 * What a stored record must look like to be used. The type checker asks for a shape for every field of ours: one without would
 * be kept, and read, whatever it holds. Fields that aren't ours stay as they are.
 */
export const storedRecord = <Value extends object>(fields: Shapes<Value>) =>
  z.looseObject(fields) as unknown as z.ZodMiniType<Value>
