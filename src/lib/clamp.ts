/** `min` wins if the bounds contradict each other. */
export const clamp = (value: number, min: number, max: number) => Math.max(min, Math.min(value, max))
