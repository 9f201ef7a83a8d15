/** A picture's pixels, built into the program. */
declare module "*.png?pixels" {
  const pixels: { width: number; height: number; argb: Buffer };
  export default pixels;
}
