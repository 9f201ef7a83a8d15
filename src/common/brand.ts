export const BRAND = "Nuvelo Mail";
export const MAKER = "Kestro Vandu";
