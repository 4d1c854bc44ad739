export * from "../../src/page-api/steady-clock";
