// Stores that the server keeps a copy of register themselves when they are loaded, and two computers' settings are joined
// by a store's defaults. These belong to panels that may never be opened, while their copies must follow the user all the
// same.
import "../chart/alerts/alerts-store";
import "../chart/chart-prefs-store";
import "../chart/drawings/drawings-store";
import "../chart/chart-design-store";
import "../indicators/indicator-store";
