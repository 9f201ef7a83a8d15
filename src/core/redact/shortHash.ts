/** A hash of ten hex digits that is the same on every computer. */
export function shortHash(text: string): string {
  let a = 0x811c9dc5;
  let b = 0x5ad1e806;
  for (let i = 0; i < text.length; i++) {
    const unit = text.charCodeAt(i);
    a = Math.imul(a ^ unit, 0x01000193);
    b = Math.imul(b ^ unit, 0x5bd1e995);
    b ^= b >>> 15;
  }
  const hex = (n: number) => (n >>> 0).toString(16).padStart(8, "0");
  return (hex(a) + hex(b)).slice(0, 10);
}
