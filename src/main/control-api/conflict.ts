import { Refusal } from '../refusal'

/** Answered as a conflict (409), though its code stands for something else in other answers. */
export class Conflict extends Refusal {}
