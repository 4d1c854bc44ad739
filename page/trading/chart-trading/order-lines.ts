export * from "../crypto/orders/order-lines";
