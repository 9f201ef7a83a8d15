export const BRAND = "Nuvelo Mail";
